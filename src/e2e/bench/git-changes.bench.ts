// The Git changes tab with 1,000 changed files and with 10,000 commits, each against bare Git and a small case of the
// same run. Times are taken inside the page, from the click or the scroll to the frame that shows the result.
import { type Bench, type Figure, median } from "@zodezidez/core/testing/bench"
import type { Page } from "playwright"
import { LOG } from "../../main/git/history.ts"
import { addCommits } from "../../main/git/testing/history.ts"
import { openProject } from "../testing/chat.ts"
import { openPanel, type Panel } from "../testing/panel.ts"
import { type SignedInApp, startSignedIn } from "../testing/signed-in.ts"

/**
 * Times the review of changed files first and the scroll through a long history second, both in
 * one signed-in app and one repository. `untilShown` and `nextPage` are sent into the page and
 * poll there once a frame, while `bare` times plain Git from Node on the same repository. The
 * order matters: `changedFiles` counts on the ten files that `bench` has changed, and
 * `longHistory` then throws the repository's state away.
 */
const ROUNDS = 5
/**
 * The history shows 100 commits a page, so this makes the 10,000 commits that `longHistory` adds.
 */
const PAGES = 100

/**
 * File 21 lands in `src/part-1`, and 1,000 files make 50 in each of 20 folders. A smaller count
 * gives the first paths of a larger one, so writing 10 files changes 10 of the 1,000.
 */
const files = (count: number, text: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`src/part-${index % 20}/file-${index}.ts`, text]))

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

/**
 * Playwright sends only the function's text to the page, so it can use nothing but its arguments
 * and the page's globals. The first look comes right after the click, so `selector` must not match
 * beforehand, or the time is close to zero.
 */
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

/**
 * Leaves the page quiet for the next measurement: the first diff line has to exist, and the pause
 * lets later work end outside the timed span.
 */
async function settle(page: Page) {
  await page.locator(".monaco-diff-editor .view-line").first().waitFor({ state: "attached" })
  await page.waitForTimeout(700)
}

/**
 * Needs an open `Изменения` tab and leaves a new one behind, so it can be repeated. The old tab
 * goes before the timed click, so that its button can't satisfy the wait for the new review.
 */
async function openReview({ app }: SignedInApp, panel: Panel) {
  await panel.root.getByRole("button", { name: "Новая пустая вкладка" }).click()
  await panel.close("Изменения")
  const time = await panel.view.getByRole("button", { name: "Diff", exact: true }).evaluate(untilShown, STAGE_ALL)
  await settle(app.page)
  return time
}

async function changedFiles(it: SignedInApp, panel: Panel): Promise<Figure[]> {
  const { page } = it.app
  const few = await medianOf(() => openReview(it, panel))
  it.project.write(files(1000, "after\n"))
  await page.waitForTimeout(3000)
  const many = await medianOf(() => openReview(it, panel))
  const git = await medianOf(() => bare(it, "status", "--porcelain") + bare(it, "diff", "--numstat"))

  // Only staging is timed. Unstaging puts the files back, so that the next round has the same work
  // to do.
  const stage = await medianOf(async () => {
    const time = await page.locator(STAGE_ALL).evaluate(untilShown, UNSTAGE_ALL)
    await page.locator(UNSTAGE_ALL).evaluate(untilShown, STAGE_ALL)
    await settle(page)
    return time
  })
  // The reset empties the index again, since a second `git add` would find nothing to add. It
  // stays outside the timed span.
  const add = await medianOf(() => {
    const time = bare(it, "add", "--all")
    it.project.git("reset", "--quiet")
    return time
  })
  // With `times: 1` the baseline is itself the limit: a small review of 200 ms and 50 ms of bare
  // Git allow 450 ms for the large one.
  return [
    {
      what: "Git tab, review of 1,000 files",
      value: many,
      baseline: ["twice that of 10, and bare Git", 2 * few + git],
      aim: { times: 1 },
    },
    {
      what: "Git tab, staging 1,000 files",
      value: stage,
      baseline: ["three git add and a review", 3 * add + many],
      aim: { times: 1 },
    },
  ]
}

/**
 * Scrolling to the end makes the list load more. A page counts as there once the list has grown by
 * over 100 pixels, so a slight change of layout doesn't end the wait.
 */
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
  // One change is needed after the hard reset, because `openReview` waits for an enabled staging
  // button and for a line of a diff.
  it.project.write({ "file-0": "changed\n" })
  // The watcher reports the moved branch, and a reload would take the history back to its first page.
  await it.app.page.waitForTimeout(3000)
  await openReview(it, panel)
  const list = panel.view.getByRole("region", { name: "История коммитов" }).locator(".long-list")
  const beyondGit: number[] = []
  for (let page = 1; page < PAGES; page++) {
    const time = await list.evaluate(nextPage)
    // Every page has to be scrolled through to reach the last, but only pages 1 to 5 and 95 to 99
    // are kept, five for each median.
    if (page > ROUNDS && page < PAGES - ROUNDS) continue
    // Git's time for the same stretch is taken off, such as `--skip 9500` for page 95, because Git
    // itself may slow down as it skips more commits.
    beyondGit.push(time - bare(it, ...LOG, "--all", "-n", "101", "--skip", String(page * 100)))
  }
  const what = "Git tab, last pages of 10,000 commits, beyond git log"
  const baseline = ["first pages", median(beyondGit.slice(0, ROUNDS))] as const
  return [{ what, value: median(beyondGit.slice(-ROUNDS)), baseline, aim: { times: 3 } }]
}

export const bench: Bench = async () => {
  const it = await startSignedIn({ files: files(1000, "before\n"), watchNetwork: false })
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
