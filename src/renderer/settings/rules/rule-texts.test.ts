/*
 * Checks the title and the summary that a rule gets from its source and text, including the
 * fallbacks and the cut at the length limit.
 */
import { expect, it } from "vitest"
import { ruleSummary, ruleTitle } from "./rule-texts.ts"

const uuidFile = "rules/0F8FAD5B-d9cb-469f-a165-70867728950e.md"

// In the row with the emoji, 71 letters and a surrogate pair make 73 units. The cut at 72 would
// keep half of the pair, so that half goes too and 71 letters remain.
it.each([
  [".zodezidez/rurer-evevo/Тесты.md", "текст", "Тесты"],
  ["C:\\rules\\Style.MD", "", "Style"],
  ["https://example.test/rules/", "", "https://example.test/rules/"],
  [uuidFile, "\n\nПервая\r\nВторая", "Первая"],
  [uuidFile, `${"я".repeat(71)}😀`, "я".repeat(71)],
  [uuidFile, " ", "Правило"],
])("titles %j with the text %j as %j", (source, content, title) => {
  expect(ruleTitle({ source, content, editable: true })).toBe(title)
})

it.each([
  [" раз\n\n  два ", "раз два"],
  ["я".repeat(200), "я".repeat(160)],
  ["\n", "Подключённый источник инструкций"],
])("sums up %j", (content, summary) => {
  expect(ruleSummary({ source: "a.md", content, editable: true })).toBe(summary)
})
