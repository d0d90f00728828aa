/*
 * Drives the composer area's menus in a real browser against a scripted desktop: model, agent,
 * approval mode, Git branch and project. Each test creates its desktop before `showArea`, then
 * works through visible labels and checks the callbacks, the desktop calls or the toasts. Props
 * returned by `showArea` are live, so a test can change the project or the prompt while the area
 * is mounted. `hold` and `script` let a test choose when an answer arrives and whether it fails.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { answered, shownToasts } from "../../testing/app.ts"
import { button } from "../../testing/button.ts"
import { input, showArea } from "../../testing/composer-area.svelte.ts"
import { accountModel, chatProject, createDesktop, failWith, localWorkspace, workspace } from "../../testing/desktop.ts"

const menu = (name: string) => page.getByRole("dialog", { name })
/**
 * Whitespace is collapsed so that a row's name and its description compare as one string.
 */
const rows = (name: string) =>
  menu(name)
    .getByRole("button")
    .elements()
    .map((row) => row.textContent.replace(/\s+/g, " ").trim())
const approval = button(/^Режим подтверждений/)
const branch = button(/^Выбор Git-ветки/)
const other = localWorkspace("/home/anna/other")
/**
 * Without `branch` the worktree does not say what it has checked out; the menu then has to learn
 * it from `listGitBranches` for that directory.
 */
const worktree = (directory: string, branch?: string) => ({
  directory,
  name: "",
  branch,
  workspace: localWorkspace(directory),
})

test("a model with efforts keeps its menu open for one; only one menu is open at a time", async () => {
  createDesktop()
  const selectAgent = vi.fn()
  const props = await showArea({
    models: [accountModel("test-model"), accountModel("deep", { supportsReasoningEffort: ["low", "high"] })],
    agents: [{ id: "build" }, { id: "review" }, { id: "mine", description: "Свой" }],
    selectAgent,
    // The choice is written back into the props, since the trigger can show "deep High" only once
    // the new values are handed down again.
    selectModel: (id) => (props.modelID = id),
    selectReasoningEffort: (effort) => (props.reasoningEffort = effort),
  })
  await button(/^Выбор модели/).click()
  await button(/^deep/).click()
  await button("High").click()
  await expect.element(button(/^Выбор модели/)).toHaveTextContent("deep High")
  await expect.element(menu("Выбор модели")).not.toBeInTheDocument()

  await approval.click()
  // The second menu is opened from the keyboard, so no mouse press outside the first one can be
  // what closes it.
  button("Агент: Код").element().focus()
  await userEvent.keyboard("{Enter}")
  await expect.element(menu("Режим подтверждений")).not.toBeInTheDocument()
  // Known agent ids get a translated name and description; an unknown one such as "mine" appears
  // under its id with its own description.
  expect(rows("Выбор агента")).toEqual([
    "Код Вносит изменения в проект",
    "Ревью Проверяет изменения перед отправкой",
    "mine Свой",
  ])
  await button(/^Ревью/).click()
  expect(selectAgent.mock.calls).toEqual([["review"]])

  await button(/^Выбор модели/).click()
  // Moving the focus out is enough to close the menu, without a click or Escape.
  input.element().focus()
  await expect.element(menu("Выбор модели")).not.toBeInTheDocument()
})

test("after a choice in a menu below the message, and after none, the keys go on with the message", async () => {
  // The branch trigger is among the rows below, so the desktop needs a repository.
  repository()
  const [submit, selectAgent] = [vi.fn(), vi.fn()]
  const props = await showArea({ submit, selectAgent, agents: [{ id: "build" }, { id: "plan" }] })
  // `{Enter>9/}` sends nine keydowns before the release, like a key held down. The repeats must
  // neither choose again nor reach the message and submit it.
  for (const [trigger, keys] of [
    [/^Агент/, "{Tab}{Enter>9/}"],
    [/^Агент/, "{Escape}"],
    [/^Выбор модели/, "{Enter}"],
    [/^Режим подтверждений/, "{Enter}"],
    [/^Выбор Git-ветки/, "{Escape}"],
    ["Дополнительные действия", "{Escape}"],
  ] as const) {
    props.prompt = "a"
    await button(trigger).click()
    // Keys sent before the focus is inside the menu would land on the trigger instead.
    await expect.poll(() => document.activeElement?.closest("[role=dialog]")).toBeTruthy()
    await userEvent.keyboard(keys)
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
    // The leading space matters: on a trigger that kept the focus it would press the button again
    // rather than add to the text. "a b c" also shows that the caret stands at the end.
    await userEvent.keyboard(" b c")
    // The trigger is part of the compared pair so that a failure names its row.
    expect([trigger, props.prompt]).toEqual([trigger, "a b c"])
  }
  // Six menus were opened, but only the first row picks an agent, and no Enter sent the message.
  expect([selectAgent.mock.calls, submit.mock.calls]).toEqual([[["plan"]], []])
})

test("a refused change of the approval mode is taken back", async () => {
  const desktop = createDesktop({}, { getApprovalMode: () => "custom", setApprovalMode: failWith("Нет прав") })
  // The answer is held back so that the request can be checked before the refusal arrives; after
  // it the trigger must show the custom mode again.
  const release = desktop.hold("setApprovalMode")
  await showArea()
  await approval.click()
  await button(/^Полный доступ/).click()
  expect(desktop.calls("setApprovalMode")).toEqual([[{ workspace, mode: "full" }]])
  release()
  await expect.poll(shownToasts).toEqual(["Нет прав"])
  await expect.element(approval).toHaveTextContent("Пользовательский режим")
})

test("another project shows neither the old mode nor a late answer, and a click repeats its failed load", async () => {
  const desktop = createDesktop({}, { setApprovalMode: ({ mode }) => ({ mode, requested: mode }) })
  const release = desktop.hold("setApprovalMode")
  const props = await showArea()
  await approval.click()
  await button(/^Спрашивать/).click()
  // The answer is still held, so the trigger shows the chosen mode ahead of it.
  await expect.element(approval).toHaveTextContent("Спрашивать")

  desktop.script({ getApprovalMode: failWith("") })
  props.workspace = other
  await expect.poll(shownToasts).toEqual(["Не удалось загрузить режим подтверждений"])
  // The old project's answer arrives only now, after the switch. It must not replace the unknown
  // mode of the new project.
  release()
  await answered()
  await expect.element(approval).toHaveTextContent("Режим неизвестен")

  desktop.script({ getApprovalMode: () => "approve" })
  // A file update of the shown project loads the mode again, which recovers from the failed load.
  desktop.push({ type: "project-files-updated", workspace: other })
  await expect.element(approval).toHaveTextContent("Безопасный режим")

  desktop.script({ getApprovalMode: failWith("") })
  // Returning to the window loads the mode too, and a failure there drops the known mode instead
  // of keeping a stale one.
  window.dispatchEvent(new Event("focus"))
  await expect.element(approval).toHaveTextContent("Режим неизвестен")
  desktop.script({ getApprovalMode: () => "full" })
  // With the mode unknown, one click both repeats the load and opens the menu.
  await approval.click()
  await expect.element(approval).toHaveTextContent("Полный доступ")
  await expect.element(menu("Режим подтверждений")).toBeVisible()

  desktop.script({ getApprovalMode: () => "ask" })
  window.dispatchEvent(new Event("focus"))
  await expect.element(approval).toHaveTextContent("Спрашивать")
})

/**
 * Three worktrees for four branches: the primary, "fix", which names its branch, and "/w/old",
 * whose branch comes only from asking for that directory. Any other directory answers with
 * `current`, which is a hash when the head is detached.
 */
function repository(detached?: true) {
  const branches = ["fix", "idle", "main", "old"]
  const current = detached ? "1a2b3c4" : "main"
  return createDesktop(
    {},
    {
      listGitBranches: (asked) => {
        const isOld = asked.kind === "local" && asked.directory === "/w/old"
        return { branches, current: isOld ? "old" : current, dirty: true, dirtyCount: 21, detached }
      },
      listGitWorktrees: () => ({
        primary: worktree(workspace.directory),
        worktrees: [worktree("/w/fix", "fix"), worktree("/w/old")],
      }),
    },
  )
}

test("the branch menu lists the branches of worktrees and opens another one", async () => {
  const desktop = repository()
  const selectGitWorktree = vi.fn()
  await showArea({ selectGitWorktree })
  await branch.click()
  // "idle" has no worktree and is left out. The count of 21 also checks the Russian plural, which
  // takes the singular form there.
  expect(rows("Выбор Git-ветки")).toEqual(["fix", "main Незакоммичено: 21 файл", "old"])
  // "main" is already open, so choosing it must not call `selectGitWorktree`; the single call
  // below belongs to "old".
  await button(/^main/).click()
  await branch.click()
  await button("old").click()
  expect(selectGitWorktree.mock.calls).toEqual([[localWorkspace("/w/old")]])

  // When the branches can no longer be read, the whole trigger goes away.
  desktop.script({ listGitBranches: failWith("git") })
  desktop.push({ type: "vcs-branch-updated", workspace })
  await expect.element(branch).not.toBeInTheDocument()
})

test("a detached head shows its hash, and a new branch keeps its name after a failure", async () => {
  repository(true)
  // Only the first call is rejected; the second resolves, which closes the form.
  const createGitWorktree = vi.fn().mockRejectedValueOnce(new Error("Ветка уже есть"))
  const submit = vi.fn()
  await showArea({ createGitWorktree, submit, prompt: "черновик" })
  await expect.element(branch).toHaveTextContent("HEAD · 1a2b3c4")
  await branch.click()
  await button("Создать и открыть новую ветку…").click()
  const name = page.getByLabelText("Название ветки")
  // A space inside the name makes it invalid, while spaces around it are trimmed, as both calls
  // with "fix-auth" show.
  await name.fill("fix auth")
  await expect.element(button("Создать и открыть")).toBeDisabled()
  await name.fill(" fix-auth ")
  await userEvent.keyboard("{Enter}")
  await expect.poll(shownToasts).toEqual(["Ветка уже есть"])
  // The name is not typed again: the form must have kept it through the failure. Enter in the
  // field must not submit the draft either.
  await button("Создать и открыть").click()
  await expect.element(name).not.toBeInTheDocument()
  expect([createGitWorktree.mock.calls, submit.mock.calls]).toEqual([[["fix-auth"], ["fix-auth"]], []])
})

test("projects are chosen, unpinned, removed after a question, and added", async () => {
  createDesktop()
  const actions = { selectProject: vi.fn(), unpinProject: vi.fn(), removeProject: vi.fn() }
  const addProject = vi.fn()
  const projects = [{ ...chatProject(other.directory), pinned: true }]
  // The trailing slash must not hide the folder's name from the trigger.
  await showArea({ ...actions, addProject, projects, showProjectSelector: true, selectedProjectDirectory: "/a/shop/" })
  const trigger = button(/^Выбор проекта/)
  await expect.element(trigger).toHaveTextContent("shop")
  await trigger.click()
  await button("other").click({ button: "right" })
  await page.getByRole("menuitem", { name: "Открепить проект" }).click()
  await button("other").click({ button: "right" })
  await page.getByRole("menuitem", { name: "Удалить проект" }).click()
  await expect.element(page.getByText(/^Проект «other» будет скрыт из списка/)).toBeVisible()
  // The menu item only asks; the callback waits for the button in the question.
  expect(actions.removeProject).not.toHaveBeenCalled()
  await button("Удалить проект").click()
  await trigger.click()
  // The mocks leave `projects` as it was, so the removed project is still there to be chosen.
  await button("other").click()
  // One list per action proves that each was called once, with the project's workspace rather than
  // its name.
  for (const action of Object.values(actions)) expect(action.mock.calls).toEqual([[other]])

  await trigger.click()
  await button(/^Новый проект/).click()
  await button(/^Локальный проект/).click()
  expect(addProject).toHaveBeenCalledOnce()
})
