/*
 * Checks the whole prompt, line breaks included, for a skill name that spans lines and for a blank
 * draft.
 */
import { expect, it } from "vitest"
import { promptWithSkill } from "./skill-prompt.ts"

it.each([
  [" обзор\r\n\nкода\n", "Проверь", "Используй навык «обзор кода» для следующей задачи:\n\nПроверь"],
  ["тесты", " \n", "Используй навык «тесты» для следующей задачи:\n\n"],
])("puts the skill %j before the draft %j", (skill, draft, prompt) =>
  expect(promptWithSkill(skill, draft)).toBe(prompt),
)
