/*
 * Checks how the header of a summary card words three like calls. Each row makes one call three
 * times, finished, running or failed, and gives the verb and target expected; an undefined target
 * means that the verb holds the whole sentence.
 */
import { expect, test } from "vitest"
import { bash, call, failed, running } from "../../../testing/tool-calls.ts"
import type { ToolActionSummaryBlock } from "../summary-blocks.ts"
import { actionHeadline } from "./headline.ts"

test.each([
  [() => bash("a"), "Выполнил", "3 команды"],
  [() => bash("a", running), "Выполняю", "3 команды"],
  [() => bash("a", failed), "3 команды завершились с ошибкой", undefined],
  [() => call("grep", {}, running), "Выполняю", "3 поиска"],
  [() => call("webfetch", {}, failed), "Не удалось получить", "3 страницы"],
  [() => call("skill", {}, failed), "Инструмент завершился с ошибкой", undefined],
])("three calls of kind %# read as a sentence", (make, verb, target) => {
  // The cast is enough because actionHeadline reads only the id and the tools.
  const headline = actionHeadline({ id: "summary", tools: [make(), make(), make()] } as ToolActionSummaryBlock)
  expect([headline.verb, headline.target]).toEqual([verb, target])
})
