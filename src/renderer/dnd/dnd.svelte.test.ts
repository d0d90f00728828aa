/*
 * Drives the drag and drop kit in a real browser and checks what a user would notice: the order of
 * the items, the reported events, focus, scrolling and clicks. Each test mounts lists through
 * `show`, which gives back the controller, the reactive lists and a log of events as short
 * strings. Input comes from the real mouse and keyboard, or from synthetic pointer events where a
 * drag must stop halfway or come from a finger. Results that follow an animation are polled. The
 * pixel values rest on items that follow each other every 44 pixels from the top of the list.
 */
import "../testing/styles.ts"
import { tick } from "svelte"
import { describe, expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import {
  closestCenterCollision,
  DndController,
  type DndOptions,
  handlePointerSensor,
  keyboardSensor,
  verticalAxisModifier,
} from "./index.ts"
import type { Layout } from "./records.ts"
import Lists from "./testing/lists.svelte"

/**
 * The second setup for the shared tests. Zero timings and the vertical modifier must not change
 * their outcome.
 */
const HANDLES: DndOptions = {
  sensors: [handlePointerSensor(), keyboardSensor()],
  collision: closestCenterCollision,
  modifiers: [verticalAxisModifier],
  animation: { drop: 0, return: 0, slotCollapse: 0 },
}

/**
 * Each string becomes a list of one-letter item ids: "abc" gives the items a, b and c. Events are
 * logged in the order in which they arrive, so the tests also pin that a drop or a cancel comes
 * before the end.
 */
async function show(initial: Record<string, string>, options: DndOptions = {}, layout: Layout = "vertical") {
  const controller = new DndController(options)
  // Registered before rendering, so the controller is destroyed even when the test fails or leaves
  // a drag open.
  onTestFinished(() => controller.destroy())
  // Reactive, so that a test can change the lists directly and the component follows.
  const lists = $state(Object.fromEntries(Object.entries(initial).map(([id, items]) => [id, [...items]])))
  const events: string[] = []
  controller.onDrop(({ item, target }) => events.push(`drop ${item.id} ${target.id}:${target.position}`))
  controller.onDropCancelled(({ item }) => events.push(`cancel ${item.id}`))
  controller.onDragEnd(({ cancelled }) => events.push(cancelled ? "end cancelled" : "end"))
  const onclick = vi.fn()
  await render(Lists, { controller, lists, layout, onclick })
  return { controller, lists, events, onclick }
}

const item = (id: string) => document.querySelector<HTMLElement>(`[data-dnd-drag-id="${id}"]`)!
const list = (id: string) => document.querySelector<HTMLElement>(`[data-dnd-drop-id="${id}"]`)!
/**
 * Works because the text of an item, without white space, is its id.
 */
const order = (id: string) => list(id).textContent.replace(/\s/g, "")
const handle = (id: string) => page.elementLocator(item(id).querySelector("button")!)

/** With the real mouse, to a point of the list that holds the target. */
function drag(id: string, target: string, y: number) {
  // The position counts from the list's top-left corner. Several steps give the drag moves on the
  // way instead of a single jump, and `force` skips the checks that the elements can be acted on.
  return userEvent.dragAndDrop(handle(id), page.elementLocator(list(target)), {
    targetPosition: { x: 50, y },
    steps: 8,
    force: true,
  })
}

async function type(id: string, keys: string) {
  item(id).focus()
  await userEvent.keyboard(keys)
}

/** For what the real mouse cannot be made to do: stop in the middle of a drag, or be a finger. */
function point(target: EventTarget, name: string, clientX: number, clientY: number, pointerType = "mouse") {
  target.dispatchEvent(new PointerEvent(name, { bubbles: true, clientX, clientY, pointerType }))
}

describe.each([
  ["the default sensors", {}],
  ["handles", HANDLES],
])("with %s", (_, options) => {
  test("the first of three items, dragged past the second by pointer, is dropped at position 1", async () => {
    const { events, onclick } = await show({ list: "abc" }, options)
    // 80 lies in the second slot, from 44 to 88. Counted without the dragged item, the place after
    // b is position 1.
    await drag("a", "list", 80)
    await expect.poll(() => events).toEqual(["drop a list:1", "end"])
    expect(order("list")).toBe("bac")
    expect(onclick).not.toHaveBeenCalled()

    // Only the click that ends the drag is swallowed; the next one has to arrive.
    await handle("a").click()
    expect(onclick.mock.calls).toEqual([["a"]])
  })

  test("the same by keyboard, and the next click is not swallowed", async () => {
    const { events, onclick } = await show({ list: "abc" }, options)
    await type("a", "{Enter}{ArrowDown}")
    // While a is held at position 1, b steps up by one slot into the free place and c stays.
    expect([item("b").style.transform, item("c").style.transform]).toEqual([
      "translate3d(0px, -44px, 0px)",
      "translate3d(0px, 0px, 0px)",
    ])
    expect(getComputedStyle(document.body).cursor).toBe("grabbing")
    await userEvent.keyboard(" ")
    await expect.poll(() => events).toEqual(["drop a list:1", "end"])
    expect(order("list")).toBe("bac")
    // The re-ordering must not cost the item its focus, or a keyboard user would lose the place.
    expect(document.activeElement).toBe(item("a"))
    expect(document.querySelector("[aria-live=assertive]")).toHaveTextContent("Dropped item a into list at position 1.")
    expect(getComputedStyle(document.body).cursor).toBe("auto")

    // A keyboard drag ends without a mouse click, so nothing may be left waiting to swallow this
    // one.
    await handle("a").click()
    expect(onclick.mock.calls).toEqual([["a"]])
  })

  test("Escape cancels with no drop", async () => {
    const { events } = await show({ list: "abc" }, options)
    await type("a", "{Enter}{End}{Escape}")
    // Not polled: the events must be logged and the ghost gone once the key press has resolved.
    expect(events).toEqual(["cancel a", "end cancelled"])
    expect(order("list")).toBe("abc")
    expect(document.querySelector(".dnd-ghost")).toBeNull()
  })
})

test("the click that ends a short drag does not reach the item", async () => {
  const { events, onclick } = await show({ list: "abc" })
  // 32 is still inside the item's own slot, from 0 to 44, so this is a drop at the old position
  // and not a cancel.
  await drag("a", "list", 32)
  await expect.poll(() => events).toEqual(["drop a list:0", "end"])
  expect(onclick).not.toHaveBeenCalled()
})

test("released over no zone, the item returns", async () => {
  const { events } = await show({ list: "abc" })
  await userEvent.dragAndDrop(handle("a"), page.getByTestId("nowhere"), { steps: 8 })
  await expect.poll(() => events).toEqual(["cancel a", "end cancelled"])
})

test("an item moves into another list by pointer and back by keyboard", async () => {
  // The colon checks that an id with punctuation works unchanged.
  const { events } = await show({ "to:do": "abc", done: "xy" })
  // x and y end at about 88, so 150 is below both and means position 2, after the last item.
  await drag("a", "done", 150)
  await expect.poll(() => events).toEqual(["drop a done:2", "end"])
  expect([order("to:do"), order("done")]).toEqual(["bc", "xya"])
  // Once a has left, b must come to rest at the top, with no shift or empty slot remaining.
  await expect.poll(() => item("b").getBoundingClientRect().top).toBe(list("to:do").getBoundingClientRect().top)

  // y keeps its index 1 on the way across and lands between b and c.
  await type("y", "{Enter}{ArrowLeft}{Enter}")
  await expect.poll(() => order("to:do")).toBe("byc")
})

// Arrows across a list do nothing, and a move past an end stays put: Home takes c to 0 and ArrowUp
// leaves it there. The grid has three columns, so ArrowDown takes b from 1 to 4, while c at 2 is
// already at the right edge.
test.each([
  ["horizontal", "a", "{ArrowRight}{ArrowRight}{ArrowLeft}{ArrowDown}", "bacdef"],
  ["vertical", "c", "{Home}{ArrowUp}", "cabdef"],
  ["grid", "b", "{ArrowDown}", "acdebf"],
  ["grid", "c", "{ArrowRight}", "abcdef"],
] as const)("in a %s container, %s moved by %s gives %s", async (layout, id, keys, expected) => {
  const { events } = await show({ list: "abcdef" }, {}, layout)
  await type(id, `{Enter}${keys}{Enter}`)
  await expect.poll(() => events).toContain("end")
  expect(order("list")).toBe(expected)
})

test("a keyboard target out of view is scrolled in and stays the target", async () => {
  const { controller } = await show({ list: "abcdefghijkl" })
  // Records each target, to show that scrolling does not put others between the first and the
  // last.
  const visited: number[] = []
  controller.onDragOver(({ current }) => visited.push(current.position))
  await type("a", "{Enter}{End}")
  const bottom = (element: Element) => element.getBoundingClientRect().bottom
  await expect.poll(() => bottom(document.querySelector(".dnd-ghost")!)).toBe(bottom(list("list")))
  // 200 is the visible height of the list, so this is the furthest it can scroll.
  expect(list("list").scrollTop).toBe(list("list").scrollHeight - 200)
  expect(visited).toEqual([0, 11])
})

test("a pointer that rests at the edge scrolls the list to its end; Escape cancels", async () => {
  const { controller, events } = await show({ list: "abcdefghijkl" })
  point(item("a").firstElementChild!, "pointerdown", 50, 20)
  // The last move stops 5 pixels above the lower edge and nothing follows it. Position 11 is far
  // below the visible part, so only scrolling that goes on by itself can reach it.
  for (const y of [40, 195]) point(window, "pointermove", 50, y)
  await expect.poll(() => controller.dropPreview?.position).toBe(11)
  await userEvent.keyboard("{Escape}")
  expect(events).toEqual(["cancel a", "end cancelled"])
})

test("a finger that swipes scrolls the list, and one that holds still drags", async () => {
  const { controller } = await show({ list: "abcdefghijkl" })
  point(item("c").firstElementChild!, "pointerdown", 50, 110, "touch")
  for (const y of [100, 70]) point(window, "pointermove", 50, y, "touch")
  // The first 10 pixels, from 110 to 100, do not scroll; the 30 from 100 to 70 do.
  expect([list("list").scrollTop, controller.dragging]).toEqual([30, false])

  // With the list scrolled by 30, b begins at 44 - 30 = 14, so a finger at 30 rests on it. No move
  // follows: time alone starts the drag.
  point(item("b").firstElementChild!, "pointerdown", 50, 30, "touch")
  await expect.poll(() => controller.draggedItem).toBe("b")
})

test("removing the dragged item cancels the drag", async () => {
  const { lists, events } = await show({ list: "abc" })
  await type("a", "{Enter}")
  // Takes the item away while it is held, with no key or pointer event to end the drag.
  lists.list!.shift()
  await expect.poll(() => events).toEqual(["cancel a", "end cancelled"])
})

describe("moves from code", () => {
  test("report a drop when asked, one at a time", async () => {
    const { controller, events } = await show({ left: "ab", right: "x" })
    // Not awaited, so that the next call meets a move in progress.
    const move = controller.animateItem("a", { to: { containerId: "right", position: 1 }, emitEvents: true })
    await expect(controller.animateItem("b", { to: { containerId: "left" } })).rejects.toThrow("a drag is in progress")
    await move
    // Lets the list change made on the drop reach the document before the order is read.
    await tick()
    expect([events, order("right")]).toEqual([["drop a right:1"], "xa"])
    await expect(controller.animateItem("?", { to: { containerId: "left" } })).rejects.toThrow(
      "not found in any container",
    )
  })

  test("play a reorder from the old places, and warn of no duplicate position", async () => {
    const warn = vi.spyOn(console, "warn")
    const { controller, lists } = await show({ list: "ab" }, { debug: true })
    const tops: number[] = []
    const playing = controller.animateLayout(() => lists.list!.reverse())
    // Taken in the first frame, when b should still appear at its old place, one slot below its
    // new one.
    requestAnimationFrame(() => tops.push(item("b").getBoundingClientRect().top))
    await expect(controller.animateLayout(() => {})).rejects.toThrow("already running")
    await playing
    await expect.poll(() => item("b").getBoundingClientRect().top).toBe(tops[0]! - 44)
    expect(warn).not.toHaveBeenCalled()
  })
})
