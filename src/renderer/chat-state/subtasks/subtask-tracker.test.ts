/*
 * Feeds hand-made run events and loaded histories to a `SubtaskTracker` and checks the sub-task
 * that it puts on a decorated task block. The cases turn on order: events before the task block,
 * text before its role, a status during a load. One chat-level task naming the session `child` is
 * the shared fixture, and each test makes its own tracker. The last test drives `HeldEvents`
 * directly, under a fake clock.
 */
import { afterEach, expect, test, vi } from "vitest"
import type { ChatBlock, ChatRole } from "../../../bridge/records/chat.ts"
import { assistantMessage, taskBlock, textBlock, toolBlock, workspace } from "../../testing/records.ts"
import type { PresentedToolBlock } from "../presented-message.ts"
import { HeldEvents } from "./held-events.ts"
import { SubtaskTracker } from "./subtask-tracker.ts"

afterEach(() => vi.useRealTimers())

const task = taskBlock("task", "child")
const child = { workspace, sessionID: "child" }
const role = (messageID: string, role: ChatRole) => ({ ...child, type: "message-role", messageID, role }) as const
const part = (messageID: string, block: ChatBlock) => ({ ...child, type: "message-part", messageID, block }) as const
const delta = (delta: string) =>
  ({ ...child, type: "assistant-delta", messageID: "m", partID: "p", partType: "text", delta }) as const
const shown = (tracker: SubtaskTracker) => (tracker.decorate(task) as PresentedToolBlock).subtask

// All four events precede `registerTask`, so they have to be held. The part of `u` arrives before
// its role says `user`, and must still be left out of the activity.
test("events from before the task block are applied when it comes, without the sub-agent's prompt", () => {
  const tracker = new SubtaskTracker()
  const events = [part("u", textBlock("q", "Задание")), delta("Ищу"), role("u", "user"), role("m", "assistant")]
  for (const event of events) tracker.apply(event)
  tracker.registerTask(task)
  expect(shown(tracker)).toMatchObject({ status: "busy", activity: [textBlock("p", "Ищу")] })
})

// The two deltas end up as one block, "раз два", placed after the tool call although they arrived
// first: the text joins the list only when the role is known.
test("text waits for its role and is not doubled by the wait; a tool call does not wait", () => {
  const tracker = new SubtaskTracker()
  tracker.registerTask(task)
  for (const event of [delta("раз "), delta("два"), part("m", toolBlock("t", "grep"))]) tracker.apply(event)
  expect(shown(tracker)?.activity).toEqual([toolBlock("t", "grep")])
  tracker.apply(role("m", "assistant"))
  expect(shown(tracker)?.activity).toEqual([toolBlock("t", "grep"), textBlock("p", "раз два")])
})

test("nested tasks are known at once, end their recursion, and stay the same objects while nothing changes", () => {
  const tracker = new SubtaskTracker()
  tracker.registerTask(task)
  tracker.apply(part("m", taskBlock("nested", "grandchild")))
  // The grandchild's task points back to `child`. In the expected result this innermost block
  // stays plain, which is what ends the recursion.
  tracker.apply({ ...part("m", taskBlock("loop", "child")), sessionID: "grandchild" })
  const decorated = tracker.decorate(task)
  expect(decorated).toMatchObject({ subtask: { activity: [{ subtask: { activity: [taskBlock("loop", "child")] } }] } })
  expect(tracker.decorate(decorated)).toBe(decorated)
})

test("a loaded status does not replace one that came during the load", () => {
  const tracker = new SubtaskTracker()
  tracker.registerTask(task)
  const finish = tracker.beginLoad("child")
  // Falls between `beginLoad` and `finish`, so `idle` must outlast the loaded `busy`, while the
  // loaded message is still taken.
  tracker.apply({ ...child, type: "session-status", status: "idle" })
  finish([assistantMessage("m", "Нашёл")], "busy")
  expect(shown(tracker)).toMatchObject({ status: "idle", activity: [{ text: "Нашёл" }] })
})

test("held events are bounded by sessions, by count and by age", () => {
  vi.useFakeTimers()
  const held = new HeldEvents<number>()
  const peek = (sessionID: string) => {
    let seen: number[] = []
    // The assignment also returns the events, so `replay` goes on holding them and peeking does
    // not use them up.
    held.replay(sessionID, (events) => (seen = events))
    return seen
  }
  for (let session = 0; session < 16; session++) held.hold(`s${session}`, 0)
  // With the first 0, `s0` gets 101 events and keeps 1 to 100. It also becomes the most recent
  // session, so `s16`, the seventeenth, pushes out `s1` instead.
  for (let event = 1; event <= 100; event++) held.hold("s0", event)
  held.hold("s16", 0)
  expect([peek("s0").length, peek("s0")[0], peek("s1"), peek("s2")]).toEqual([100, 1, [], [0]])
  vi.advanceTimersByTime(30_001)
  // Age is checked only in `hold`, so after 30,001 ms another session's event is needed to drop
  // `s0`.
  held.hold("s17", 0)
  expect(peek("s0")).toEqual([])
})
