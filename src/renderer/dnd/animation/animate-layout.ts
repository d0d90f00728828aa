/** Plays a change of the lists as motion: measure, change, measure again, and let each item travel the difference. */
import { flushSync } from "svelte"
import { minus, rectOf } from "../geometry.ts"
import { nextFrame } from "./flight.ts"
import { cssTransition, type Timing } from "./timings.ts"

/** A transition starts a little after it was set. */
const SLACK_MS = 50

/** With `morph`, classes that an item loses in the change animate away too. */
export async function playLayoutChange(
  change: () => unknown,
  elements: () => Map<string, HTMLElement>,
  morph: boolean,
  timing: Timing,
): Promise<void> {
  const before = [...elements()].map(([id, element]) => ({
    id,
    rect: rectOf(element),
    classes: morph ? [...element.classList] : [],
  }))
  await change()
  flushSync()

  const after = elements()
  const moves = before.flatMap(({ id, rect, classes }) => {
    const element = after.get(id)
    if (!element) return []
    const offset = minus(rect, rectOf(element))
    const lost = classes.filter((name) => !element.classList.contains(name))
    const { transition, transform } = element.style
    return offset.x || offset.y || lost.length > 0 ? [{ element, offset, lost, own: { transition, transform } }] : []
  })
  if (moves.length === 0) return

  try {
    for (const { element, offset, lost } of moves) {
      element.classList.add(...lost)
      Object.assign(element.style, { transition: "none", transform: `translate(${offset.x}px, ${offset.y}px)` })
    }
    await nextFrame()
    await nextFrame()
    const transition = cssTransition([morph ? "all" : "transform"], timing)
    for (const { element, lost, own } of moves) {
      Object.assign(element.style, { transition, transform: own.transform })
      element.classList.remove(...lost)
    }
    await new Promise((resolve) => setTimeout(resolve, timing.duration + SLACK_MS))
  } finally {
    for (const { element, lost, own } of moves) {
      element.style.transition = own.transition
      element.classList.remove(...lost)
    }
  }
}
