/*
 * Exercises the plain functions behind the markdown view, without a page: lexing and its
 * incremental form, link targets, search runs and tidying. Growing texts are held against a fresh
 * lexing of the same text, and the other functions against tables of inputs and results.
 */
import { expect, test } from "vitest"
import { tidyDisplayText } from "./display-text.ts"
import { lexMarkdown, relexMarkdown } from "./lex.ts"
import { safeMarkdownHref } from "./safe-href.ts"
import { searchRuns } from "./search-runs.ts"

/**
 * Much here changes its meaning with later text: a line underlined into a heading, lists that go
 * on after a blank line, a lazy quote line. The definition of [1] comes last and turns a paragraph
 * far above into a link.
 */
const ANSWER = [
  "# Итог\n\nПервый **абзац**\nи строка\n\nЗаголовок\n---\n\n1. раз\n\n2. два\n   - внутри\n\n   ещё\n\n10. три",
  "```ts\nconst a = 1\n\nconst b = 2\n```\nСразу текст\n| a | b |\n|---|---|\n| 1 | 2 |\n\n> цитата\nленивая\n\n    код\n\n    ещё",
  "<div>\nhtml\n</div>\n\n<!-- a\n\nb -->\n\n- [ ] дело\n* иной\n\nстрока\r\n\r\nдругая\n\n[ссылка][1]\n\nконец\n\nвсё\n\n[1]: https://a.example",
].join("\n\n")

test.each([1, 7, 40])("a text that grows by %i characters reads as if it were read whole", (step) => {
  let tokens = lexMarkdown("")
  // Running to the length plus one step makes the last slice the whole text, whatever the step.
  for (let length = 0; length < ANSWER.length + step; length += step) {
    const text = ANSWER.slice(0, length)
    // The result is the next round's starting point, so a block wrongly kept would show in later
    // rounds too.
    tokens = relexMarkdown(text, tokens)
    expect(tokens, text).toEqual(lexMarkdown(text))
  }
})

test("blocks whose source did not change keep their objects", () => {
  const before = lexMarkdown("раз\n\nдва\n\nтри")
  const after = relexMarkdown("раз\n\nдве\n\nтри", before)
  // Five tokens: three paragraphs and the two spaces between them. Only the middle paragraph has a
  // new source.
  expect(after.map((token, index) => token === before[index])).toEqual([true, true, false, true, true])
})

test.each([
  "1. раз\n   - два\n     ```make\n     all:\n     \tgo build\t# x\n     ```\n   - три",
  "- раз\n\t- два\n\n\t\t```\n\t\t```\n\n\t\t```make\n\t\tall:\n\t\t\tgo build\t# x\n\t\t```",
  "> - раз\n>   - два\n>     ```make\n>     all:\n>     \tgo build\t# x\n>     ```",
])("code in an inner list keeps its tabs, and so does its source: %j", (text) => {
  const tokens = lexMarkdown(text)
  expect(tokens.map(({ raw }) => raw)).toEqual([text])
  // Quoting the expected code makes it match a complete string value, so leftover indentation
  // would fail.
  expect(JSON.stringify(tokens)).toContain(JSON.stringify("all:\n\tgo build\t# x"))
})

// 300 levels exceed the depth limit of 64, and 5000 are meant to overflow the lexer's stack. Both
// must end in the same single text token.
test.each([300, 5000])("%i nested quotes show plain", (depth) => {
  const text = `${">".repeat(depth)} x`
  expect(lexMarkdown(text)).toEqual([{ type: "text", raw: text, text }])
})

// The URL parser skips leading blanks and inner line breaks, so the second target still reads as a
// javascript: link. A bare file name has no scheme and does not parse. Accepted targets come back
// as they were typed.
test.each([
  ["javascript:alert(1)", "#"],
  [" java\nscript:alert(1)", "#"],
  ["file:///etc/passwd", "#"],
  ["README.md", "#"],
  ["HTTPS://Example.com/a b", "HTTPS://Example.com/a b"],
  ["mailto:a@example.com", "mailto:a@example.com"],
  ["/docs", "/docs"],
  ["#top", "#top"],
])("the link target %j becomes %j", (target, href) => {
  expect(safeMarkdownHref(target)).toBe(href)
})

// Matches do not overlap: after "аа" the search goes on behind it, and the third letter stays
// unmarked.
test.each([
  ["Да, да", " ДА ", "[Да], [да]"],
  ["ааа", "аа", "[аа]а"],
  ["İzmir port", "port", "İzmir [port]"],
  ["текст", "  ", "текст"],
])("%j searched for %j", (text, query, marked) => {
  const runs = searchRuns(text, query)
  expect(runs.map((run) => (run.match ? `[${run.text}]` : run.text)).join("")).toBe(marked)
})

test.each([
  [" \n \u200B\n", ""],
  ["\n\u200B\n  a\u200B b", "a b"],
  ["\u200D👩\u200D💻\u200D می\u200Cخواهم\u200C", "👩\u200D💻 می\u200Cخواهم"],
  ...["```js\nCODE\n```", "- ~~~~\n  CODE\n  ~~~~", "> ```\n> CODE\n> ```", "  ```\n  CODE\n  ```", "```\nCODE"].map(
    (text) => {
      // Puts a joiner, trailing blanks, empty lines and a tab inside each fence. The last fence is
      // never closed and counts as code up to the end of the text.
      const answer = text.replace("CODE", "👩\u200D💻  \n\n\n\tb ")
      return [answer, answer]
    },
  ),
])("tidying drops what would only show as a gap, but nothing of code: %j", (text, tidy) => {
  expect(tidyDisplayText(text)).toBe(tidy)
})
