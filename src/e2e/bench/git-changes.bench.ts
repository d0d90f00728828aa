// The Git changes tab with 1,000 changed files and with 10,000 commits, each against bare Git and a small case of the
// same run. Times are taken inside the page, from the click or the scroll to the frame that shows the result.
import type { Page } from "playwright"
import { LOG } from "../../main/git/history.ts"
import { addCommits } from "../../main/git/testing/history.ts"
import { openProject } from "../testing/chat.ts"
import { openPanel, type Panel } from "../testing/panel.ts"
import { type SignedInApp, startSignedIn } from "../testing/signed-in.ts"

const ROUNDS = 5
const PAGES = 100

const files = (count: number, text: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`src/part-${index % 20}/file-${index}.ts`, text]))

const median = (times: number[]) => Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!)

async function medianOf(measure: () => Promise<number> | number) {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) times.push(await measure())
  return median(times)
}

function bare({ project }: SignedInApp, ...args: string[]) {
  const start = performance.now()
  project.git(...args)
  return performance.now() - start
}

const untilShown = (button: HTMLElement, selector: string) =>
  new Promise<number>((done) => {
    const start = performance.now()
    const look = () =>
      document.querySelector(selector) ? done(performance.now() - start) : requestAnimationFrame(look)
    button.click()
    look()
  })

const STAGE_ALL = '[aria-label="Добавить все изменения в staged"]:enabled'
const UNSTAGE_ALL = '[aria-label="Убрать все изменения из staged"]:enabled'

async function settle(page: Page) {
  await page.locator(".monaco-diff-editor .view-line").first().waitFor({ state: "attached" })
  await page.waitForTimeout(700)
}

async function openReview({ app }: SignedInApp, panel: Panel) {
  await panel.root.getByRole("button", { name: "Новая пустая вкладка" }).click()
  await panel.close("Изменения")
  const time = await panel.view.getByRole("button", { name: "Diff", exact: true }).evaluate(untilShown, STAGE_ALL)
  await settle(app.page)
  return time
}

async function changedFiles(it: SignedInApp, panel: Panel) {
  const { page } = it.app
  const few = await medianOf(() => openReview(it, panel))
  it.project.write(files(1000, "after\n"))
  await page.waitForTimeout(3000)
  const many = await medianOf(() => openReview(it, panel))
  const git = await medianOf(() => bare(it, "status", "--porcelain") + bare(it, "diff", "--numstat"))

  const stage = await medianOf(async () => {
    const time = await page.locator(STAGE_ALL).evaluate(untilShown, UNSTAGE_ALL)
    await page.locator(UNSTAGE_ALL).evaluate(untilShown, STAGE_ALL)
    await settle(page)
    return time
  })
  const add = await medianOf(() => {
    const time = bare(it, "add", "--all")
    it.project.git("reset", "--quiet")
    return time
  })
  return [
    `review of 1,000 files: ${many} ms; of 10: ${few} ms; bare status and numstat: ${git} ms (aim ${2 * few + git} ms)`,
    `staging 1,000 files: ${stage} ms; one git add: ${add} ms (aim ${3 * add + many} ms)`,
  ]
}

const nextPage = (list: HTMLElement) =>
  new Promise<number>((done) => {
    const [start, height] = [performance.now(), list.scrollHeight]
    const look = () =>
      list.scrollHeight > height + 100 ? done(performance.now() - start) : requestAnimationFrame(look)
    list.scrollTop = height
    look()
  })

async function longHistory(it: SignedInApp, panel: Panel) {
  // On a branch without a commit, so that the history is the bench's own.
  it.project.git("update-ref", "-d", "HEAD")
  addCommits(it.project.path, PAGES * 100)
  it.project.git("reset", "--quiet", "--hard")
  it.project.write({ "file-0": "changed\n" })
  // The watcher reports the moved branch, and a reload would take the history back to its first page.
  await it.app.page.waitForTimeout(3000)
  await openReview(it, panel)
  const list = panel.view.getByRole("region", { name: "История коммитов" }).locator(".long-list")
  const beyondGit: number[] = []
  for (let page = 1; page < PAGES; page++) {
    const time = await list.evaluate(nextPage)
    if (page > ROUNDS && page < PAGES - ROUNDS) continue
    beyondGit.push(time - bare(it, ...LOG, "--all", "-n", "101", "--skip", String(page * 100)))
  }
  const [second, last] = [beyondGit[0]!, beyondGit.at(-1)!].map(Math.round)
  const [early, late] = [beyondGit.slice(0, ROUNDS), beyondGit.slice(-ROUNDS)].map(median)
  return [
    `10,000 commits, beyond bare git log: the second page ${second} ms, the last ${last} ms (aim: at most 3 times)`,
    `medians of five pages there: ${early} ms and ${late} ms`,
  ]
}

export const bench = async () => {
  const it = await startSignedIn({ files: files(1000, "before\n") })
  try {
    it.project.write(files(10, "after\n"))
    await openProject(it)
    const panel = await openPanel(it.app)
    await panel.launch("Diff")
    await settle(it.app.page)
    return [...(await changedFiles(it, panel)), ...(await longHistory(it, panel))]
  } finally {
    await it.close()
  }
}
