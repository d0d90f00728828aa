/*
 * Drives createQuit with two stops whose promises the tests settle by hand, and reads from the
 * exit mock when the app ends and whether it relaunches.
 */
import { setImmediate as settled } from "node:timers/promises"
import { expect, test, vi } from "vitest"
import { createQuit } from "./quit.ts"

function quitting() {
  const exit = vi.fn()
  const app = createQuit({ shutDown: async () => {}, exit })
  const waits = [Promise.withResolvers<void>(), Promise.withResolvers<void>()] as const
  const stops = waits.map(({ promise }) => vi.fn(() => promise))
  for (const stop of stops) app.onBeforeQuit(stop)
  return { app, exit, waits, stops }
}

test("the stops start together, and the app ends with the last", async () => {
  const { app, exit, waits, stops } = quitting()
  app.relaunch()
  // No await before this: every stop has to be called within the request itself.
  expect(stops[1]).toHaveBeenCalled()
  waits[0].resolve()
  // setImmediate fires after the pending promise callbacks, so an exit that was due would have
  // happened by now.
  await settled()
  expect(exit).not.toHaveBeenCalled()
  waits[1].resolve()
  await settled()
  expect(exit.mock.calls).toEqual([[true]])
})

test("a stop that fails ends the waiting", async () => {
  const { app, exit, waits } = quitting()
  app.quit()
  // The first stop stays pending for good, yet exit must come.
  waits[1].reject(new Error("stuck"))
  await settled()
  expect(exit.mock.calls).toEqual([[false]])
})

test("a second request passes at once, and stops nothing again", () => {
  const { app, exit, stops } = quitting()
  app.quit()
  app.quit()
  expect(exit).toHaveBeenCalledOnce()
  expect(stops[0]).toHaveBeenCalledOnce()
})
