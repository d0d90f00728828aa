/*
 * Drives the update status machine with a mocked client and fake timers, so five-minute intervals
 * pass at once and no network or folder is touched. Each test calls startUpdates first, because
 * until then there is no client and the other actions just return the current status. The results
 * are read from the recorded broadcasts, the returned statuses and the mocks' calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { UpdateClient } from "./client.ts"
import { createUpdates, UPDATE_CHECK_INTERVAL_MS } from "./updates.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The async variant also lets promises settle, so a check begun by the timer has pushed its result
 * by then.
 */
const nextCheck = () => vi.advanceTimersByTimeAsync(UPDATE_CHECK_INTERVAL_MS)

const setUp = () => {
  const client = {
    check: vi.fn<UpdateClient["check"]>(async () => "2.0.0"),
    download: vi.fn<UpdateClient["download"]>(async () => {}),
    quitAndInstall: vi.fn(async () => {}),
  }
  const stopServer = vi.fn(async () => {})
  const pushed: string[] = []
  const updates = createUpdates({
    createClient: () => client,
    stopServer,
    broadcast: (_, ...[status]) => pushed.push(Object.values(status ?? {}).join(" ")),
    writeDiagnostic() {},
  })
  return { client, stopServer, pushed, ...updates }
}

test("checks go on after a failure, download nothing, and end with the app", async () => {
  const { client, pushed, startUpdates, stopUpdates, downloadUpdate } = setUp()
  // The first check fails and the second finds nothing; from the third on, the default answer
  // 2.0.0 applies again.
  client.check.mockRejectedValueOnce(new Error("offline")).mockResolvedValueOnce(undefined)
  await startUpdates()
  await downloadUpdate()
  await nextCheck()
  await nextCheck()
  stopUpdates()
  await nextCheck()
  expect(pushed.join(", ")).toBe(
    "checking, error Не удалось проверить обновления, checking, idle, checking, available 2.0.0",
  )
  expect(client.download).not.toHaveBeenCalled()
})

test("one download runs at a time, tells whole percents, and no check disturbs it or its result", async () => {
  const { client, pushed, startUpdates, downloadUpdate } = setUp()
  // 0.2 rounds to the 0 already shown, 49.5 to 50, and 50.1 to 50 again, so three reports cause
  // one push. The check that falls due inside the download is skipped.
  client.download.mockImplementation(async (report) => {
    for (const percent of [0.2, 49.5, 50.1]) report(percent)
    await nextCheck()
  })
  await startUpdates()
  await Promise.all([downloadUpdate(), downloadUpdate()])
  await nextCheck()
  expect(pushed.slice(2)).toEqual(["downloading 2.0.0 0", "downloading 2.0.0 50", "downloaded 2.0.0"])
})

test("an install waits for the server to stop, can be tried again when that fails, and starts once", async () => {
  const { client, stopServer, startUpdates, downloadUpdate, installUpdate } = setUp()
  await startUpdates()
  await downloadUpdate()
  stopServer.mockRejectedValueOnce(new Error("stuck"))
  expect(await installUpdate()).toEqual({ status: "downloaded", version: "2.0.0" })
  expect(client.quitAndInstall).not.toHaveBeenCalled()

  const installing = { status: "installing", version: "2.0.0" }
  // The second call finds the status already "installing" and returns it without touching the
  // client.
  expect(await Promise.all([installUpdate(), installUpdate()])).toEqual([installing, installing])
  expect(client.quitAndInstall).toHaveBeenCalledOnce()
})
