/*
 * Checks transliteration, clean-up and numbering of mode ids.
 */
import { expect, it } from "vitest"
import { slugifyModeName } from "./mode-id.ts"

// In the last case the slug is cut to 78 characters, so that "-2" still fits into 80.
it.each<[string, string[], string]>([
  ["Проверка изменений", [], "proverka-izmeneniy"],
  ["Ревью кода!", [], "revyu-koda"],
  ["Объём — съёмка", [], "obyom-syomka"],
  ["  Code Review_2 ", [], "code-review-2"],
  ["Café", [], "cafe"],
  ["!!!", [], ""],
  ["Щи", ["shchi", "shchi-2"], "shchi-3"],
  ["a".repeat(85), [], "a".repeat(80)],
  ["a".repeat(85), ["a".repeat(80)], `${"a".repeat(78)}-2`],
])("names %j beside %j as %j", (name, taken, id) => {
  expect(slugifyModeName(name, taken)).toBe(id)
})
