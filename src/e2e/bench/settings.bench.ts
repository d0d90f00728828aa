// The first opening of the settings against the page's own start, in the real window.
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { openProject } from "../testing/chat.ts"
import { startSignedIn } from "../testing/signed-in.ts"

const ROUNDS = 9

/** Runs in the page. It answers the page's clock at the task after the first frame that holds `selector`. */
const DRAWN = `window.drawn = async (selector) => {
  do await new Promise(requestAnimationFrame)
  while (!document.querySelector(selector))
  await new Promise((resolve) => setTimeout(resolve))
  return performance.now()
}
window.chatDrawn = drawn("[data-chat-composer] textarea")`

declare const drawn: (selector: string) => Promise<number>
declare const chatDrawn: Promise<number>

export const bench: Bench = async () => {
  const it = await startSignedIn({ watchNetwork: false })
  try {
    const { page, composer } = await openProject(it)
    await page.addInitScript(DRAWN)
    const [starts, openings]: [number[], number[]] = [[], []]
    for (let round = 0; round < ROUNDS; round++) {
      await page.reload()
      starts.push(await page.evaluate(() => chatDrawn))
      await composer.getByText("test-model").waitFor({ state: "attached" })
      await page.keyboard.press("Control+p")
      const opening = page.getByRole("option", { name: "Открыть настройки" }).evaluate(async (entry: HTMLElement) => {
        const clicked = performance.now()
        entry.click()
        return (await drawn("input[name=app-theme]")) - clicked
      })
      openings.push(await opening)
    }
    const baseline = ["the page's start", median(starts)] as const
    return [{ what: "first opening of the settings", value: median(openings), baseline, aim: { times: 0.5 } }]
  } finally {
    await it.close()
  }
}
