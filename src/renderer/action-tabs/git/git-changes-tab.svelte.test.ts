// The tab over a scripted host: late and failed answers, which real Git gives only by chance. No patch here has a
// hunk, so the editor's engine is left to the tests of the whole app.
import "../../testing/styles.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { GitReview, GitWorktree } from "../../../bridge/records/git.ts"
import { answered, shownToasts } from "../../testing/app.ts"
import { button } from "../../testing/button.ts"
import { createDesktop, failWith, localWorkspace, workspace } from "../../testing/desktop.ts"
import type { DesktopScript } from "../../testing/scripted-desktop.ts"
import type { GitChangesTabProps } from "../tabs/view-props.ts"
import GitChangesTab from "./git-changes-tab.svelte"
import { changed, commit, review } from "./testing/records.ts"

/**
 * The text may occur in several places of the tab, so the first match is enough. The assertion is
 * retried until the element is visible, which makes it the tests' way to wait for a late answer.
 */
const sees = (text: string) => expect.element(page.getByText(text).first()).toBeVisible()
/**
 * Pushed as a host event, this makes the project of the shared workspace look at its repository
 * again.
 */
const filesUpdated = { type: "project-files-updated", workspace } as const
/**
 * With nothing staged, the first of the changes is opened, so a.png is on show after a load while
 * b.png is only listed.
 */
const twoFiles = review({ changes: [changed("a.png"), changed("b.png", { status: "added", untracked: true })] })

/**
 * Renders the tab over host answers that suit an ordinary repository; an entry in the script
 * replaces the default of the same name. The default patch has no hunk, so the tab falls back to
 * the preview, whose message names the path. Waiting for that message proves that the file has
 * been opened.
 */
async function show(shown: GitReview, script: DesktopScript = {}, inputs: Partial<GitChangesTabProps> = {}) {
  const desktop = createDesktop(
    {},
    {
      getGitReview: () => shown,
      getGitRemote: () => ({ isRepository: true, url: "git@github.com:team/app.git" }),
      getGitReviewFileDiff: ({ path }) => changed(path, { patch: `Binary ${path}` }),
      getGitReviewFilePreview: ({ path }) => ({ status: "unavailable", message: `Нет текста: ${path}` }),
      applyGitChange: () => {},
      ...script,
    },
  )
  const screen = await render(GitChangesTab, { workspace, directory: workspace.directory, ...inputs })
  screen.container.style.cssText = "width: 900px; height: 700px; margin-left: 400px"
  return { desktop, screen, set: screen.rerender }
}

// The mounting makes the first call and the first push the second, which is held. The other three
// pushes arrive while it runs and are answered together by a third.
test("a burst of changed files causes one running load and one more", async () => {
  const { desktop, set } = await show(twoFiles)
  await sees("Нет текста: a.png")
  const release = desktop.hold("getGitReview")
  for (let count = 0; count < 4; count++) desktop.push(filesUpdated)
  expect(desktop.calls("getGitReview")).toHaveLength(2)
  release()
  await expect.element(button("Обновить изменения")).toBeEnabled()
  expect(desktop.calls("getGitReview")).toHaveLength(3)

  // A copy of the same workspace must count as the same project: the number of loads stays at
  // three, and only the buttons change.
  await set({ workspace: { ...workspace }, gitDisabled: true })
  await expect.element(button("Добавить все изменения в staged")).toBeDisabled()
  await expect.element(button("Получить изменения текущей ветки")).toBeDisabled()
  expect(desktop.calls("getGitReview")).toHaveLength(3)
})

// The pushed event starts a look while the staging is still held, so that look may have read the
// index too early. Its answer cannot stand for the result, and a third call has to follow:
// mounting, event, staging.
test("a staging ends with a look that began after it", async () => {
  const { desktop } = await show(twoFiles)
  await sees("Нет текста: a.png")
  const [staged, looked] = [desktop.hold("applyGitChange"), desktop.hold("getGitReview")]
  await button("Добавить все изменения в staged").click()
  desktop.push(filesUpdated)
  staged()
  await answered()
  looked()
  desktop.script({ getGitReview: () => review({ staged: [changed("a.png")] }) })
  // This button becomes usable only with an answer that has a staged file, which the last script
  // alone gives.
  await expect.element(button("Убрать все изменения из staged")).toBeEnabled()
  expect(desktop.calls("getGitReview")).toHaveLength(3)
})

// The refresh of the first project is left waiting on its own promise, and the tab moves on to a
// project that waits on another. Resolving the old promise then must change nothing.
test("another project never shows the files of the previous one", async () => {
  const { desktop, set } = await show(twoFiles)
  await sees("b.png")
  const [late, next] = [Promise.withResolvers<GitReview>(), Promise.withResolvers<GitReview>()]
  desktop.script({ getGitReview: () => late.promise })
  await button("Обновить изменения").click()
  desktop.script({ getGitReview: () => next.promise })
  await set({ workspace: localWorkspace("/other"), directory: "/other" })
  late.resolve(twoFiles)
  await answered()
  // The second project has had no answer yet, so the loading text has to remain even though the
  // late files have arrived.
  await sees("Загружаю изменения…")
  next.resolve(review({ changes: [changed("c.png")] }))
  await sees("Нет текста: c.png")
})

test("a refresh finds the remote that was connected meanwhile", async () => {
  // A repository without a URL gives an empty remote address, which keeps fetch, pull and push
  // disabled.
  const { desktop } = await show(twoFiles, { getGitRemote: () => ({ isRepository: true }) })
  await expect.element(button("Получить изменения текущей ветки")).toBeDisabled()
  desktop.script({ getGitRemote: () => ({ isRepository: true, url: "git@github.com:team/app.git" }) })
  await button("Обновить изменения").click()
  await expect.element(button("Получить изменения текущей ветки")).toBeEnabled()
})

test("failures are shown as failures, not as an absence", async () => {
  const { desktop } = await show(twoFiles, {
    getGitRemote: failWith("Нет связи"),
    getGitReviewFileDiff: failWith("Файл не читается"),
  })
  await expect.element(page.getByRole("alert")).toHaveTextContent("Файл не читается")
  // Only an answer that says there is no repository may bring up the text about connecting Git.
  // The failed request before it left the remote unknown, which is a different state.
  desktop.script({ getGitRemote: () => ({ isRepository: false }) })
  desktop.push(filesUpdated)
  await sees("К этому проекту ещё не подключён Git.")
})

test("a section is staged in one request, and the review is loaded after a failure too", async () => {
  const { desktop } = await show(twoFiles, { applyGitChange: failWith("Индекс занят") })
  await button("Добавить все изменения в staged").click()
  // The second load is the look that follows the refused staging; without it the list could stay
  // out of date.
  await expect.poll(() => desktop.calls("getGitReview")).toHaveLength(2)
  // Both paths go in one array, in the order of the list, and not in a request for each file.
  expect(desktop.calls("applyGitChange")).toEqual([[{ workspace, action: "stage", path: ["a.png", "b.png"] }]])
  expect(shownToasts()).toContain("Индекс занят")
})

test("a discard asks first, and the file menu fetches the diff that it hands over", async () => {
  const addFileContext = vi.fn()
  const { desktop } = await show(twoFiles, {}, { addFileContext })
  // The open file is a.png, so the patch of b.png is not at hand and must be fetched before it can
  // be handed over.
  await page.getByTitle("b.png", { exact: true }).click({ button: "right" })
  await page.getByRole("menuitem", { name: "Добавить в контекст" }).click()
  await expect.poll(() => addFileContext.mock.calls).toEqual([[{ kind: "diff", path: "b.png", patch: "Binary b.png" }]])

  await page.getByTitle("b.png", { exact: true }).hover()
  await button("Отменить изменение b.png").click()
  await sees("Новый файл будет удалён без возможности восстановления.")
  // Opening the question alone must send nothing to the host.
  expect(desktop.calls("applyGitChange")).toEqual([])
  await button("Отменить изменение").click()
  // The question closes after the request and the look that follows it, so the calls can be read
  // from here on.
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  // The lines of b.png were never on show, so the request carries what the list knew of it: its
  // counts and an empty patch.
  const shown = { patch: "", additions: 1, deletions: 0 }
  expect(desktop.calls("applyGitChange")).toEqual([
    [{ workspace, action: "discard", path: "b.png", untracked: true, shown }],
  ])
})

// Each request carries what the user saw, so that the host can compare it with the present state.
test("what the host may refuse names what was shown: the branch, the staged files, the lines of the open change", async () => {
  const basis = { branch: "main", staged: "1" }
  // A staged file comes before the changes when the tab picks one to open, hence c.png. The
  // unpushed commits are needed for the push button.
  const shown = review({ ...twoFiles, basis, staged: [changed("c.png")], hasUnpushedCommits: true })
  const { desktop } = await show(shown, { commitGitChanges: () => {}, pushGitChanges: () => {} })
  await sees("Нет текста: c.png")
  // Opening a.png first puts its patch on show, and the discard then has to carry that patch
  // instead of the empty one of the list.
  await page.getByTitle("a.png", { exact: true }).click()
  await sees("Нет текста: a.png")
  await button("Отменить изменение a.png").click()
  await button("Отменить изменение").click()
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  expect(desktop.calls("applyGitChange")).toMatchObject([[{ path: "a.png", shown: { patch: "Binary a.png" } }]])

  await page.getByLabelText("Сообщение коммита").fill("Второй")
  await button("Создать коммит").click()
  await expect.poll(shownToasts).toContain("Коммит создан")
  // The commit names the whole basis, the branch and the staged state, while the push below names
  // the branch only.
  expect(desktop.calls("commitGitChanges")).toEqual([[{ workspace, message: "Второй", shown: basis }]])
  await button("Отправить коммиты").first().click()
  await expect.poll(() => desktop.calls("pushGitChanges")).toEqual([[{ workspace, branch: "main" }]])
})

// Nothing is staged, so the first click only opens the question.
test("files that have changed behind the question are not staged and committed together", async () => {
  const { desktop, set } = await show(twoFiles, { commitGitChanges: () => {} })
  await page.getByLabelText("Сообщение коммита").fill("Всё")
  await button("Создать коммит").click()
  // Disabling Git while the question is open must block the yes as well.
  await set({ gitDisabled: true })
  await expect.element(button("Добавить и создать коммит")).toBeDisabled()
  await set({ gitDisabled: false })
  // The path is the same and only the count of added lines differs, which is enough to make it
  // another answer.
  desktop.script({ getGitReview: () => review({ changes: [changed("a.png", { additions: 50 })] }) })
  await button("Добавить и создать коммит").click()
  await expect.poll(shownToasts).toContain("Изменения теперь другие. Проверьте их и повторите попытку")
  expect(desktop.calls("applyGitChange")).toEqual([])
  // The new answer is now the one on show, and the look before the staging finds it unchanged, so
  // the second yes goes through. b.png has left the list and is not staged.
  await button("Добавить и создать коммит").click()
  await expect.poll(() => desktop.calls("commitGitChanges")).toHaveLength(1)
  expect(desktop.calls("applyGitChange")).toEqual([[{ workspace, action: "stage", path: ["a.png"] }]])
})

test("the history asks for a page once, drops the commits that it holds, and opens a commit's file", async () => {
  // Twenty commits, c0 to c19, each the parent of the one before it. The last one names c20, which
  // only the next page holds.
  const commits = Array.from({ length: 20 }, (_, index) => commit(`c${index}`, [`c${index + 1}`]))
  const { desktop } = await show(review({ commits, hasMoreCommits: true }), {
    // The page repeats c19, as happens when the history shifts between two requests; it must not
    // be listed twice.
    getGitCommitPage: () => ({ commits: [commits[19]!, commit("c20", [], { files: ["x.png"] })], hasMore: false }),
    getGitCommitFileDiff: ({ path }) => changed(path),
  })
  await sees("Коммит c0")
  const release = desktop.hold("getGitCommitPage")
  const list = page.getByRole("region", { name: "История коммитов" }).element().querySelector(".long-list")!
  list.scrollTop = list.scrollHeight
  await sees("Загружаю старые коммиты…")
  // A second scroll while the page is held must not send a second request.
  list.dispatchEvent(new Event("scroll"))
  release()
  await button("Коммит c20").click()
  await button("Показать изменения x.png").click()
  await sees("Git не может показать текстовый diff: файл двоичный или не содержит текстовых изменений.")
  // The offset is 20 because the first page had twenty commits.
  expect(desktop.calls("getGitCommitPage")).toEqual([[{ workspace, offset: 20 }]])
  expect(desktop.calls("getGitCommitFileDiff")).toEqual([[{ workspace, commitID: "c20", path: "x.png" }]])
})

// The removal closes the tab before its promise settles, yet the selection of the primary copy
// must still follow.
test("removing a worktree selects the primary one although the tab has closed; a locked one has no menu", async () => {
  const primary: GitWorktree = { name: "main", directory: "/main", workspace: localWorkspace("/main") }
  const linked: GitWorktree = { name: "fix", directory: workspace.directory, workspace }
  const selectGitWorktree = vi.fn()
  // The mock refers to the screen that is assigned below; this works because it runs only after
  // the render has returned.
  const removeGitWorktree = vi.fn(async () => void (await screen.unmount()))
  const { desktop, screen } = await show(
    twoFiles,
    { listGitWorktrees: () => ({ primary, worktrees: [{ ...linked, locked: true }] }) },
    { selectGitWorktree, removeGitWorktree },
  )
  await sees("Нет текста: a.png")
  await expect.element(button("Управление рабочей копией")).not.toBeInTheDocument()

  desktop.script({ listGitWorktrees: () => ({ primary, worktrees: [linked] }) })
  desktop.push(filesUpdated)
  const askToRemove = async () => {
    await button("Управление рабочей копией").click()
    await button("Удалить").click()
  }
  await askToRemove()
  // The branch changes between the question and the yes, so the confirmed removal must be refused.
  desktop.script({ listGitWorktrees: () => ({ primary, worktrees: [{ ...linked, branch: "other" }] }) })
  await button("Удалить рабочую копию").click()
  await expect.poll(shownToasts).toContain("В рабочей копии теперь другая ветка. Проверьте её и повторите попытку")
  expect(removeGitWorktree).not.toHaveBeenCalled()
  // Asked again, the question is about the copy on its new branch, and nothing differs at the yes.
  await askToRemove()
  await button("Удалить рабочую копию").click()
  await expect.poll(() => selectGitWorktree.mock.calls).toEqual([[primary]])
  expect(removeGitWorktree.mock.calls).toEqual([[workspace]])
})
