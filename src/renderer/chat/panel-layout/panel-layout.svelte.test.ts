/*
 * Runs the layout against a real browser viewport: a test sizes the window, lets the layout read
 * it, then compares the results with widths and heights worked out by hand from the bounds in
 * `panel-sizes.ts`.
 */
import { expect, it, vi } from "vitest"
import { page } from "vitest/browser"
import { PanelLayout } from "./panel-layout.svelte.ts"

async function layoutIn(width: number, height: number, layout = new PanelLayout()) {
  await page.viewport(width, height)
  layout.updateViewport()
  return layout
}

it("takes the sidebar's room only for a drag that widens the panel beyond the rest", async () => {
  const layout = await layoutIn(1280, 800)
  const collapseSidebar = vi.fn()
  const dragTo = (width: number) => {
    const surroundings = { browserOpen: true, sidebarOpen: true, sidebarWidth: 260, collapseSidebar }
    layout.updateActionPanel({ clientX: 1280 - width }, surroundings)
    return [layout.actionPanelWidth, collapseSidebar.mock.calls.length]
  }
  layout.actionPanelWidth = 800
  expect(dragTo(500)).toEqual([800, 0])
  layout.resizeActionPanel()
  // The sidebar leaves 1020 pixels, so the panel gets 600 at most. 700 is less than the 800 the
  // drag began at, so it only clamps; 1000 comes after 599.6, counts as widening, and gets 1280 -
  // 420 = 860.
  expect([700, 100, 599.6, 1000].map(dragTo)).toEqual([
    [600, 0],
    [360, 0],
    [600, 0],
    [860, 1],
  ])
})

it("draws less than was asked in a small window, and all of it again in a large one", async () => {
  const layout = await layoutIn(1600, 900)
  layout.requestWidePanel(true, 260)
  layout.resizeBottomPanel()
  layout.updateBottomPanel({ clientY: 500 }, true)
  const sizes = () => [layout.browserWidth(true, 260), layout.terminalHeight()]
  await layoutIn(700, 600, layout)
  expect(sizes()).toEqual([360, 272])
  await layoutIn(1600, 900, layout)
  expect(sizes()).toEqual([720, 400])
})
