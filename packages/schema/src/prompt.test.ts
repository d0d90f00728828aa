/*
 * Checks the prompt and file schemas, then the helpers attached to them. The helpers' tests turn
 * on the difference between a key set to undefined and an absent key: comparison ignores it, while
 * the builders remove such keys.
 */
import { expect, it } from "vitest"
import { FileAttachment, Prompt } from "./prompt.ts"
import { testRecords } from "./testing.ts"

const source = { start: 0, end: 5, text: "@a.ts" }
const file = { uri: "file:///a.ts", mime: "text/plain" }

testRecords([
  ["a prompt", Prompt, { text: "hello" }, { files: [file], agents: [{ name: "build", source }, { name: "plan" }] }],
  ["an attached file", FileAttachment, file, { name: "a.ts", description: "the entry", source }],
])

it("compares prompts by what they say", () => {
  // Called without an argument, this leaves a `name` key that holds undefined, which the first
  // comparison needs.
  const withFile = (name?: string) => ({ text: "hello", files: [{ ...file, name }] })
  expect(Prompt.equivalence(withFile(), { text: "hello", files: [file], agents: undefined })).toBe(true)
  expect(Prompt.equivalence(withFile("a.ts"), withFile("b.ts"))).toBe(false)
  expect(Prompt.equivalence(withFile(), { text: "hello" })).toBe(false)
})

it("leaves out what isn't there", () => {
  // `toStrictEqual` is needed here, since `toEqual` would let a leftover undefined key pass.
  expect(FileAttachment.create({ ...file, name: undefined, source })).toStrictEqual({ ...file, source })
  // The `id` shows that only the prompt's own three fields are copied from a message.
  const message = { id: "msg_1", text: "hello", files: [file], agents: undefined }
  expect(Prompt.fromUserMessage(message)).toStrictEqual({ text: "hello", files: [file] })
})
