/*
 * Checks the default start conditions at their limits: a mouse drags from 5 px on, while touch and
 * pen must hold for 300 ms and abort beyond 8 px.
 */
import { expect, test } from "vitest"
import { defaultStartConditions, evaluateAll } from "./start-conditions.ts"

test.each([
  ["mouse", 4, 1000, "pending"],
  ["mouse", 5, 0, "satisfied"],
  ["touch", 8, 299, "pending"],
  ["touch", 8, 300, "satisfied"],
  ["pen", 9, 100, "aborted"],
])("a %s that moved %s px in %s ms is %s", (pointerType, currentX, elapsedMs, verdict) => {
  const press = { startX: 0, startY: 0, currentX, currentY: 0, elapsedMs, pointerType }
  expect(evaluateAll(defaultStartConditions(pointerType), press)).toBe(verdict)
})
