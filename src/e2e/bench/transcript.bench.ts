// The transcript of a chat of 2,000 messages in the real window: opening it, scrolling it from end to end, and typing
// while a long answer streams into it. Each figure stands beside its baseline of the same run.

import { join } from "node:path"
import { type Bench, type Figure, median, percentile } from "@zodezidez/core/testing/bench"
import type { Locator, Page } from "playwright"
import { build, type Rolldown } from "vite"
import { root } from "../../../scripts/build/paths.ts"
import { type ChatScreen, openProject } from "../testing/chat.ts"
import { type SignedInApp, type Step, startSignedIn } from "../testing/signed-in.ts"
import { sidebarOf } from "../testing/window.ts"
import { ANSWER, createLongChat } from "./long-chat.ts"

/**
 * Each title names a chat when it is created, finds its row in the sidebar by exact text, and keys
 * its times in `opening`.
 */
const [SHORT, LONG] = ["Короткий чат", "Длинный чат"]
const SCROLL_STEP = 400

/** From the click to the frame that has the last answer in view. */
const timeOpening = (row: Locator) =>
  row.evaluate(async (element: HTMLElement) => {
    // The button for undoing the last action stands for the last answer. It is looked up anew in
    // each frame, as opening a chat may replace the element.
    const lastRow = () => document.querySelector("[aria-label='Откатить последнее действие']")
    // A missing row gives `undefined`, which counts as not in view. An element with `visibility:
    // hidden` doesn't count either, so a transcript that is laid out but still hidden keeps the
    // clock running.
    const inView = (row: Element | null) =>
      row?.checkVisibility({ visibilityProperty: true }) && row.getBoundingClientRect().bottom < innerHeight
    // Both the click and the clock are inside the page, so the round trip to the test process is
    // not part of the figure.
    const start = performance.now()
    element.click()
    while (!inView(lastRow())) await new Promise(requestAnimationFrame)
    return performance.now() - start
  })

/**
 * The two chats take turns, so that warming up and drift touch both alike. A new chat comes before
 * each opening, or the row of the chat before could end the wait at once. Eleven rounds give an
 * odd number of samples, hence a true middle one.
 */
async function opening(it: SignedInApp, chat: ChatScreen): Promise<Figure[]> {
  const times = { [SHORT]: [] as number[], [LONG]: [] as number[] }
  for (let round = 0; round < 11; round++) {
    for (const title of [SHORT, LONG]) {
      await chat.newChat()
      times[title]?.push(await timeOpening(sidebarOf(it.app).getByText(title, { exact: true })))
    }
  }
  const [what, value] = ["chat of 2,000 messages, opening", median(times[LONG]!)]
  return [
    { what, value, baseline: ["50 messages", median(times[SHORT]!)], aim: { times: 1.3 } },
    { what, value, aim: { most: 300 } },
  ]
}

/** Stays at the top until three seconds bring no more rows. */
const loadAllPages = (list: Locator) =>
  list.evaluate(async (element) => {
    // Rows that load above push the position down. If 3,000 px arrive while the list is at the top
    // and the browser holds the view in place, `scrollTop` becomes about 3,000, which restarts the
    // three seconds.
    for (let grownAt = performance.now(); performance.now() - grownAt < 3000; ) {
      if (element.scrollTop > 1000) grownAt = performance.now()
      element.scrollTop = 0
      await new Promise(requestAnimationFrame)
    }
  })

/**
 * Scrolls one step a frame and returns the gaps between frames: 2,000 px left to scroll make five
 * steps and five times. The height is read again in each round, as rows may change it once they
 * are drawn, and the 2 px allow for fractional positions.
 */
const frameTimes = (list: Locator) =>
  list.evaluate(async (element, step) => {
    const times: number[] = []
    element.scrollTop = 0
    // The jump to the top gets a frame of its own, so its cost stays out of the first gap.
    let last = await new Promise(requestAnimationFrame)
    while (element.scrollHeight - element.clientHeight - element.scrollTop > 2) {
      element.scrollTop += step
      const now = await new Promise(requestAnimationFrame)
      times.push(now - last)
      last = now
    }
    return times
  }, SCROLL_STEP)

/** From each key's own time stamp to the task after the next frame. */
async function keyToPaint(page: Page, field: Locator, goOn: (keys: number) => boolean | Promise<boolean>) {
  // The handle keeps the array in the page, where the listener goes on filling it; `jsonValue`
  // copies it out after the last key.
  const times = await field.evaluateHandle((element: HTMLElement) => {
    const times: number[] = []
    element.addEventListener("keydown", ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp))),
    )
    element.focus()
    return times
  })
  // `delay` is the time between key down and key up, so there are at most some 14 keys a second,
  // and a key's frame can normally end before the next key.
  for (let keys = 0; await goOn(keys); keys++) await page.keyboard.press("a", { delay: 70 })
  return times.jsonValue()
}

async function typeDuringAnswer(it: SignedInApp, chat: ChatScreen) {
  const text = `${ANSWER}\n\n`.repeat(100).slice(0, 20_000)
  // The `s` flag lets the dot match line breaks, so no character of the text is lost. 20,000
  // characters make 1,000 pieces, whose pauses alone last ten seconds.
  const steps = (text.match(/.{1,20}/gs) ?? []).flatMap((text): Step[] => [{ text }, { pause: 10 }])
  it.endpoint.reply(steps)
  await chat.send("Подробнее")
  await chat.stopButton.waitFor()
  const working = () => chat.page.evaluate(() => document.querySelector("[data-chat-pending-indicator]") !== null)
  return keyToPaint(chat.page, chat.input, working)
}

/**
 * Bundles the bare page as one self-running script, kept in memory, so that `evaluate` can run it
 * in the window that is already open.
 */
async function showBarePage(page: Page) {
  const renderer = join(root, "src/renderer")
  const lib = { entry: join(renderer, "bench/bare-page.ts"), formats: ["iife" as const], name: "barePage" }
  const [built] = (await build({
    configFile: join(renderer, "vite.config.ts"),
    configLoader: "native",
    logLevel: "error",
    build: { lib, write: false, manifest: false },
  })) as Rolldown.RolldownOutput[]
  await page.evaluate(built!.output[0].code)
  return page.locator("[data-bare-page]")
}

export const bench: Bench = async () => {
  const it = await startSignedIn({ watchNetwork: false })
  try {
    const chat = await openProject(it)
    await createLongChat(it, chat, SHORT, 50)
    await createLongChat(it, chat, LONG, 2000)
    const opened = await opening(it, chat)
    // `opening` ends with the long chat, so that is the one on screen here. Its pages are loaded
    // first, or the scroll would measure loading as well.
    await loadAllPages(chat.scroller)
    const frames = await frameTimes(chat.scroller)
    const keys = await typeDuringAnswer(it, chat)

    // Leaves the long transcript before the baselines are taken in the same window.
    await chat.newChat()
    const bare = await showBarePage(chat.page)
    const bareFrames = await frameTimes(bare.locator("[data-bare-list]"))
    const bareKeys = await keyToPaint(chat.page, bare.locator("textarea"), (keys) => keys < 100)
    return [
      ...opened,
      {
        what: "chat of 2,000 messages, scrolling, 95 % of frames",
        value: percentile(frames, 0.95),
        baseline: ["bare list", percentile(bareFrames, 0.95)],
        aim: { times: 2 },
      },
      {
        what: "key to paint during an answer",
        value: median(keys),
        baseline: ["bare text area", median(bareKeys)],
        aim: { times: 2 },
      },
      {
        what: "key to paint during an answer, 95 %",
        value: percentile(keys, 0.95),
        baseline: ["bare text area", percentile(bareKeys, 0.95)],
        aim: { most: 50 },
      },
    ]
  } finally {
    await it.close()
  }
}
