/*
 * Runs checkPosition against one shared registry and pins the exact warnings, in order, that reach
 * the console.
 */
import { expect, test, vi } from "vitest"
import { checkPosition } from "./check-position.ts"

test("invalid and duplicate positions are warned of, and a position that was given up is free", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  const registry = new Map<number, string>()
  checkPosition("a", 1.5, registry)
  checkPosition("b", 2, registry)
  const leave = checkPosition("c", 3, registry)
  await Promise.resolve()
  checkPosition("d", 2, registry)
  checkPosition("e", 3, registry)
  // Runs before the microtask queued for "e", so position 3 is vacant again when that check looks
  // it up.
  leave()
  await Promise.resolve()
  expect(warn.mock.calls.flat()).toEqual([
    '[dnd] DndDraggable "a": invalid position 1.5. Must be a non-negative integer.',
    '[dnd] DndDraggable "d": duplicate position 2 — already used by "b". Reordering will be unpredictable.',
  ])
})
