/*
 * Runs the object that `createBridge` makes against a transport held in memory: an emitter plays
 * the host's pushes, and a mock answers each request with the same word. Each test calls `setUp`
 * for itself, so recorded calls and a waiting chat never carry over into the next one.
 */
import { expect, test, vi } from "vitest"
import { createBridge } from "./api.ts"
import { type PushChannel, pushChannels, requestChannels } from "./channels.ts"
import { createEmitter } from "./emitter.ts"

const setUp = () => {
  const host = createEmitter<Record<PushChannel, unknown[]>>()
  const request = vi.fn(async () => "answer")
  return { push: host.emit, request, api: createBridge({ request, listen: host.on }) }
}

const chat = (sessionID: string) => ({ workspace: { kind: "local", directory: "/p" }, sessionID }) as const

test("no two channels share a member", () => {
  // `name || []` drops the channel without a member, because `flatMap` flattens the empty array to
  // nothing. A name used twice would stand twice in this list but be one key of the object, and
  // the comparison would fail.
  const names = Object.values({ ...requestChannels, ...pushChannels }).flatMap(({ name }) => name || [])
  expect(Object.keys(setUp().api).toSorted()).toEqual(names.toSorted())
})

test("a method sends its arguments as they are, and none that it was not given", async () => {
  const { api, request } = setUp()
  expect(await api.renameChat(chat("s"), "Имя")).toBe("answer")
  await api.unsubscribeEvents()
  expect(request.mock.calls).toStrictEqual([
    ["chat:rename", [chat("s"), "Имя"]],
    ["events:unsubscribe", []],
  ])
})

test("unsubscribing removes one registration, however often it is called", () => {
  const { api, push } = setUp()
  const callback = vi.fn()
  const unsubscribe = api.onUpdateEvent(callback)
  // The same function again: it must count as a second registration, which survives both calls of
  // the first one's `unsubscribe`.
  api.onUpdateEvent(callback)
  unsubscribe()
  unsubscribe()
  push("app:update", { status: "idle" })
  expect(callback.mock.calls).toEqual([[{ status: "idle" }]])
})

test("the latest notification clicked before the page listens goes to the first callback, later ones to all", () => {
  const { api, push } = setUp()
  const opened: string[] = []
  push("notification:open-chat", chat("a"))
  push("notification:open-chat", chat("b"))
  api.onNotificationChatRequested(({ sessionID }) => opened.push(`first ${sessionID}`))
  api.onNotificationChatRequested(({ sessionID }) => opened.push(`second ${sessionID}`))
  push("notification:open-chat", chat("c"))
  // One chat waits at most, so "b" has replaced "a". Handing it to the first callback empties the
  // place, and the second callback starts with "c".
  expect(opened).toEqual(["first b", "first c", "second c"])
})

test("a chat clicked before a sign-out is not opened after it", () => {
  const { api, push } = setUp()
  const callback = vi.fn()
  push("notification:open-chat", chat("a"))
  push("notification:clear-open-chat")
  api.onNotificationChatRequested(callback)
  expect(callback).not.toHaveBeenCalled()
})
