/*
 * Checks the text form in which files and patches travel inside a message.
 * `writeFileContextBlocks` turns contexts into marked, fenced blocks, and `stripFileContextBlocks`
 * must give back the same contexts and the remaining text. Anything that is not a well-formed
 * block has to stay in the text.
 */
import { expect, test } from "vitest"
import { type FileContext, stripFileContextBlocks, writeFileContextBlocks } from "./file-context.ts"

const file = (path: string, content: string, language = "ts"): FileContext => ({
  kind: "file",
  path,
  content,
  language,
})

test("a block is a marker with the encoded path over a fence longer than any backticks in it", () => {
  // Five backticks in the first content call for a fence of six; the patch has none and gets the
  // usual three.
  expect(writeFileContextBlocks([file("a б.md", "```js\n`````", "md"), { kind: "diff", path: "b", patch: "+x" }])).toBe(
    "<!-- velto-file-context:a%20%D0%B1.md -->\n``````md\n```js\n`````\n``````\n\n<!-- velto-file-context:b -->\n```diff\n+x\n```",
  )
})

// Each content could be mistaken for part of the format: "-->" would end the marker, a nested
// block has its own marker and fence, and "$&" has a meaning in replacement strings.
test.for<[string, FileContext]>([
  ["fences", file("a.md", "```js\nx\n```\n`````")],
  ["an odd path", file("папка/a > b -->.ts", "x")],
  ["no content", file("a.ts", "")],
  ["blank lines at both ends", file("a.ts", "\r\n\nx\n\n")],
  ["a block of its own", file("a.txt", writeFileContextBlocks([file("inner.ts", "x")]))],
  ["a patch", { kind: "diff", path: "a.ts", patch: "@@ -1 +1 @@\n-$&\n+b\n" }],
])("a context with %s reads back as it was written", ([, context]) => {
  // The second context shows that the first block ends where it should and does not swallow what
  // follows.
  const contexts = [context, file("last.ts", "y")]
  expect(stripFileContextBlocks(`Вопрос\n\n${writeFileContextBlocks(contexts)}`)).toEqual({ text: "Вопрос", contexts })
})

test("a file without a language reads back as text", () => {
  expect(stripFileContextBlocks(writeFileContextBlocks([file("a", "x", "")])).contexts).toEqual([
    file("a", "x", "text"),
  ])
})

// In turn: a path whose percent-encoding is cut short, a fence that is never closed, and a closing
// fence shorter than the opening one.
test.for([
  "<!-- velto-file-context:%E0%A4%A -->\n```ts\nx\n```",
  "<!-- velto-file-context:a.ts -->\n```ts\nx",
  "<!-- velto-file-context:a.ts -->\n````ts\nx\n```",
])("%j is no block and stays", (text) => {
  expect(stripFileContextBlocks(text)).toEqual({ text, contexts: [] })
})
