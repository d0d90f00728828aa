/*
 * Checks how compaction splits a history by a token budget, how pictures are counted, and how
 * settings from several documents merge. The messages are built by hand and passed straight to the
 * pure functions, so no model or database runs.
 */
import { Message } from "@zodezidez/llm/schema/messages"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime } from "effect"
import { expect, it } from "vitest"
import { estimate } from "./compaction/estimate.ts"
import { select } from "./compaction/transcript.ts"
import { settings } from "./compaction.ts"

const user = (text: string, files?: SessionMessage.User["files"]): SessionMessage.User => ({
  id: SessionMessage.ID.create(),
  type: "user",
  text,
  files,
  time: { created: DateTime.makeUnsafe(0) },
})
const picture = `data:image/png;base64,${"A".repeat(400_000)}`

// "[User]: last" takes three tokens. With four, the one left over would cut the emoji's surrogate
// pair in two, so "abc" alone is kept of that message.
it.each([
  [100, "", "[User]: old\n\n[User]: 😀abc\n\n[User]: last"],
  [4, "[User]: old\n\n[User]: 😀", "abc\n\n[User]: last"],
  [3, "[User]: old\n\n[User]: 😀abc", "[User]: last"],
])("keeps the newest %i tokens, and halves no character", (tokens, head, recent) => {
  expect(select([user("old"), user("😀abc"), user("last")], tokens)).toEqual({ head, recent })
})

it("keeps a picture's bytes out of the summary and out of the estimate", () => {
  const file = { uri: picture, mime: "image/png" }
  expect(select([user("See", [file])], 0)?.head).toBe("[User]: See\n[Attached image/png]")
  const messages = [
    Message.user({ type: "media", mediaType: "image/png", data: picture }),
    Message.tool({ id: "c", name: "read", result: [{ type: "file", ...file }], resultType: "content" }),
  ]
  // Two pictures at 1500 tokens make 3000, and the JSON around them adds less than 100.
  expect(Math.floor(estimate({ system: [], tools: [], messages }) / 100)).toBe(30)
})

it("takes each setting from the last document that has it", () => {
  const documents = [{ auto: false, buffer: 1 }, { buffer: 5000 }].map(
    (compaction) => ({ type: "document", info: { compaction } }) as const,
  )
  // The second document names no auto, so false carries over from the first, while keep stays at
  // its default.
  expect(settings(documents)).toEqual({ auto: false, buffer: 5000, keep: 8000 })
})
