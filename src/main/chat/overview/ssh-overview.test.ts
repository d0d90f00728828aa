/*
 * Drives SshOverviewHydrator with mocked needs and fake timers, so loads and retries run without a
 * server or real waiting. Each test takes a fresh cache from setUp, looks at the one project, then
 * moves the clock and counts loads, reports or timers.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import type { ChatOverview } from "../../../bridge/records/chat.ts"
import { toChatInfo } from "../model/chat-info.ts"
import { SshOverviewHydrator } from "./ssh-overview.ts"

const project = { workspaceID: "w", directory: "/srv/app", remotePath: "/srv/app" }
const remote: ChatOverview = { chats: [toChatInfo({ id: "s", directory: "/srv/app" })], projects: [] }

function setUp() {
  const needs = {
    getToken: vi.fn(async () => "token"),
    load: vi.fn<() => Promise<ChatOverview | undefined>>(async () => remote),
    changed: vi.fn(),
    failed: vi.fn(),
  }
  const cache = new SshOverviewHydrator(needs)
  // Returns what the cache answered before the load finished; advancing by 0 then lets the pending
  // promises settle. The result of a load therefore shows only in the next look.
  const look = async () => {
    const overview = cache.overview(project)
    await vi.advanceTimersByTimeAsync(0)
    return overview
  }
  return { ...needs, cache, look }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it("keeps the old overview through failures, which it retries with growing delays", async () => {
  const { look, load, changed, failed } = setUp()
  await look()
  load.mockResolvedValue(undefined)
  await look()
  // This look starts no load, since the entry already waits for its retry.
  expect((await look()).chats).toHaveLength(1)
  // The second look and the two retries due in these 3499 ms make three failures; the third wait
  // is still running.
  await vi.advanceTimersByTimeAsync(500 + 1000 + 1999)
  expect(failed).toHaveBeenCalledTimes(3)
  load.mockResolvedValue(remote)
  await vi.advanceTimersByTimeAsync(60_000)
  // Two looks and three retries make five loads. The last brings the same overview as the first,
  // so no second change is reported.
  expect(load).toHaveBeenCalledTimes(5)
  expect(changed).toHaveBeenCalledTimes(1)
})

it("ignores a load that a clear has overtaken", async () => {
  const { look, load, changed, cache } = setUp()
  // Held open so that the clear falls in the middle of the load.
  const slow = Promise.withResolvers<ChatOverview>()
  load.mockReturnValueOnce(slow.promise)
  await look()
  cache.clear("w")
  slow.resolve(remote)
  await vi.advanceTimersByTimeAsync(0)
  expect(changed).not.toHaveBeenCalled()
  expect(await look()).toMatchObject({ chats: [], projects: [{ name: "app", overviewLoading: true }] })
})

it.each(["a sign-out", "a lost token"])("stops retrying after %s", async (cause) => {
  const { look, load, getToken, cache } = setUp()
  load.mockRejectedValue(new Error("unreachable"))
  await look()
  // Clearing cancels the waiting retry itself, while a lost token lets it fire once, find no token
  // and clear the entry. Neither way reaches a second load.
  if (cause === "a sign-out") cache.clearAll()
  else getToken.mockResolvedValue("")
  await vi.advanceTimersByTimeAsync(60_000)
  expect(load).toHaveBeenCalledTimes(1)
  expect(vi.getTimerCount()).toBe(0)
})
