// The local agent server as the page meets it, and its life as a child of the real host.
import { spawnSync } from "node:child_process"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { expect, onTestFinished, test } from "vitest"
import { startApp } from "./testing/app.ts"

/** In the page. */
declare const statuses: string[]

test("ten requests start one child; a killed one is replaced; none outlives a killed host", async () => {
  const app = await startApp()
  onTestFinished(app.close)
  const children = () => {
    // `-P` keeps to direct children of the host and `-f` matches the whole command line. When
    // nothing matches, the output is empty and the filter leaves an empty list.
    const { stdout } = spawnSync("pgrep", ["-P", String(app.host.process.pid), "-f", "sidecar.js"], {
      encoding: "utf8",
    })
    return stdout.split("\n").filter(Boolean).map(Number)
  }

  const answers = await app.page.evaluate(() => {
    Reflect.set(globalThis, "statuses", [])
    // Subscribed before the first request, so no status is missed.
    veltoDesktop.onRunEvent((event) => event.type === "server" && statuses.push(event.status))
    return Promise.all(Array.from({ length: 10 }, () => veltoDesktop.ensureServerReady()))
  })
  expect(new Set(answers.map(({ url }) => url)).size).toBe(1)
  expect(children()).toHaveLength(1)

  const [first] = children()
  process.kill(first!, "SIGKILL")
  // The loss has to be noticed before a server is asked for again, or the dead one might be
  // answered.
  await expect.poll(() => app.page.evaluate(() => statuses)).toContain("unavailable")
  await app.page.evaluate(() => veltoDesktop.ensureServerReady())
  const [second] = children()
  expect([isRunning(first), isRunning(second)]).toEqual([false, true])

  // SIGKILL leaves the host no chance to clean up, so the child must end without its help.
  await app.host.stop("SIGKILL")
  await expect.poll(() => isRunning(second)).toBe(false)
})
