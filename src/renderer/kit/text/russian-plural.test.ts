/*
 * Pairs each form with counts that share it; 11, 12, 111 and 112 break the last-digit pattern.
 */
import { expect, test } from "vitest"
import { russianPlural } from "./russian-plural.ts"

test.each([
  ["файл", [1, 21, 101]],
  ["файла", [2, 4, 22, 104]],
  ["файлов", [0, 5, 11, 12, 14, 20, 111, 112]],
])("%s agrees with %j", (form, counts) => {
  for (const count of counts) expect(russianPlural(count, "файл", "файла", "файлов")).toBe(form)
})
