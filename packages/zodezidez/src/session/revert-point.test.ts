/*
 * Checks on one small history where a revert begins, which patches it undoes and what is deleted
 * once it is final. The expectations name messages by their index in `history`, and `at` turns an
 * index into the point that `findReverted` and `findRemoved` take.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { assistantMessage, partOf, userMessage } from "../testing/session.ts"
import { findRemoved, findReverted } from "./revert-point.ts"

/**
 * The hash is the message's own identifier, so that a patch found later tells which answer it
 * belongs to.
 */
const message = (info: V1.Info, ...types: ReadonlyArray<"text" | "step-start" | "patch">): V1.WithParts => ({
  info,
  parts: types.map((type) => partOf(info, { type, text: "", hash: info.id, files: [] } as never)),
})

const first = userMessage(SessionID.make("ses_1"))
const firstAnswer = assistantMessage(first)
const second = userMessage(SessionID.make("ses_1"))
/**
 * Two turns: messages 0 and 1, then 2 to 4.
 */
const history = [
  message(first, "text"),
  message(firstAnswer, "step-start", "patch"),
  message(second, "text"),
  message(assistantMessage(second), "step-start", "text", "patch", "text"),
  message(assistantMessage(second), "step-start", "patch"),
]
const at = (index: number, part?: number) => ({
  messageID: history[index]!.info.id,
  partID: part === undefined ? undefined : history[index]!.parts[part]!.id,
})

it("undoes whole turns, or an answer from the middle on", () => {
  // `patchesOf` holds the indexes of the answers whose patches are undone. Part 1 of message 3 has
  // only a step-start before it, so its whole turn is undone; part 3 has a text before it, so the
  // revert begins right there and the patch of message 3 stays.
  const cases: ReadonlyArray<
    readonly [target: ReturnType<typeof at>, start: ReturnType<typeof at>, patchesOf: Array<number>]
  > = [
    [at(2), at(2), [3, 4]],
    // The changes that the answer before this one has made stay.
    [at(4), at(2), [4]],
    [at(3, 1), at(2), [3, 4]],
    [at(3, 3), at(3, 3), [4]],
    [at(1), at(0), [1, 3, 4]],
  ]
  for (const [target, start, patchesOf] of cases) {
    const { point, messages, parts } = findReverted(history, target)!
    expect(point).toEqual(start)
    expect(messages[0]!.info.id).toBe(start.messageID)
    expect(parts.flatMap((part) => (part.type === "patch" ? [part.hash] : []))).toEqual(
      patchesOf.map((index) => history[index]!.info.id),
    )
  }
  expect(findReverted(history, { messageID: "msg_x" as never })).toBeUndefined()
  // A message without parts can't be found, even by its own identifier.
  expect(findReverted([message(first)], at(0))).toBeUndefined()
})

it("removes what is undone once work goes on", () => {
  const removed = (point: ReturnType<typeof at>) => {
    const { messages, parts } = findRemoved(history, point)
    return [messages.map(({ id }) => history.findIndex(({ info }) => info.id === id)), parts.length]
  }
  expect(removed(at(2))).toEqual([[2, 3, 4], 0])
  // Message 3 stays and loses its last two parts, the patch and the text.
  expect(removed(at(3, 2))).toEqual([[4], 2])
  // An unknown part leaves its message whole, but the later ones still go.
  expect(removed({ ...at(3), partID: "prt_x" as never })).toEqual([[4], 0])
  // The message itself has been deleted since.
  const messageID = history[2]!.info.id
  // Works only while identifiers rise with the history.
  expect(findRemoved(history.toSpliced(2, 1), { messageID }).messages).toHaveLength(2)
})
