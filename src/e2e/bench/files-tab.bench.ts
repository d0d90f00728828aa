// A folder of 10,000 files in the tree of the real window, against a folder of 100 in the same run.
import { type Bench, type Figure, median } from "@zodezidez/core/testing/bench"
import type { Locator } from "playwright"
import { openProject } from "../testing/chat.ts"
import { filesTabOf } from "../testing/files-tab.ts"
import { openPanel } from "../testing/panel.ts"
import { startSignedIn } from "../testing/signed-in.ts"

const SIZES = { small: 100, large: 10_000 }
const ROUNDS = 9

/** From the socket's message with the listing to the task after the frame that has its rows. */
const timeOpening = (folder: Locator) =>
  folder.evaluate(async (row: HTMLElement) => {
    const data = Object.getOwnPropertyDescriptor(MessageEvent.prototype, "data")!
    let answeredAt = Number.NaN
    Object.defineProperty(MessageEvent.prototype, "data", {
      get() {
        answeredAt = performance.now()
        return data.get!.call(this)
      },
    })
    row.click()
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector(`button[title^="${row.title}/"]`))
    Object.defineProperty(MessageEvent.prototype, "data", data)
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - answeredAt
  })

/** From the start of a frame, so that no time goes to waiting for one, to the task after it. */
const timeKey = (search: Locator, text: string) =>
  search.evaluate(async (field: HTMLInputElement, text) => {
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    field.value = text
    field.dispatchEvent(new InputEvent("input", { bubbles: true }))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  }, text)

const compare = (what: string, times: Record<keyof typeof SIZES, number[]>): Figure => ({
  what: `folder of 10,000 files, ${what}`,
  value: median(times.large),
  baseline: ["100 files", median(times.small)],
  aim: { times: 3 },
})

export const bench: Bench = async () => {
  const it = await startSignedIn({ watchNetwork: false })
  try {
    for (const [folder, size] of Object.entries(SIZES)) {
      const names = Array.from({ length: size }, (_, index) => `${folder}/file-${index}.ts`)
      it.project.write(Object.fromEntries(names.map((name) => [name, ""])))
    }
    await openProject(it)
    const panel = await openPanel(it.app)
    const files = filesTabOf(panel)
    const opening = { small: [] as number[], large: [] as number[] }
    const keys = structuredClone(opening)

    await panel.launch("Редактор")
    for (let round = 0; round < ROUNDS; round++) {
      for (const folder of ["small", "large"] as const) {
        // A tab lists a folder only once.
        await panel.launch("Редактор")
        opening[folder].push(await timeOpening(files.row(folder)))
        for (const text of ["1", "12", "1", ""]) keys[folder].push(await timeKey(files.search, text))
        await panel.close("Файлы")
      }
    }
    return [compare("answer to drawn rows", opening), compare("a key in the search", keys)]
  } finally {
    await it.close()
  }
}
