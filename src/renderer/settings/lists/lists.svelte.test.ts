// What the list sections do with refusals, late answers and drafts, over a scripted host.
import { describe, expect, it, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { McpServerView, ModeEntry, RegistryPage, RegistryServer } from "../../../bridge/records/agent-settings.ts"
import { builtInModes } from "../../chat/composer/modes/built-in-modes.ts"
import { unsavedEdits } from "../../state/unsaved-edits.svelte.ts"
import { answered, shownToasts } from "../../testing/app.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import "../../testing/styles.ts"
import { button } from "../../testing/button.ts"
import McpSection from "../mcp/mcp-section.svelte"
import ModesSection from "../modes/modes-section.svelte"
import RulesSection from "../rules/rules-section.svelte"
import SkillsSection from "../skills/skills-section.svelte"

/**
 * Every section below is opened for this project. Notices about another directory are tested
 * against it.
 */
const workspace = { kind: "local", directory: "/project" } as const
/**
 * Exact, so that a field whose label merely contains the name is not found as well.
 */
const field = (name: string) => page.getByRole("textbox", { name, exact: true })
const tab = (name: string) => page.getByRole("tab", { name })
/**
 * Gives a handler, not a promise: the rejection arises only when the host method is called, and
 * anew for each call.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message))

describe("modes", () => {
  // The form does not edit `steps` and `permission` here; they have to come back unchanged in what
  // is saved.
  const mine = { id: "mine", description: "Моё", model: "a/b", steps: 3, permission: { bash: "deny" as const } }

  it("keep id and hidden fields through an edit, and the texts through a refusal", async () => {
    const desktop = scriptDesktop({ veveVizirAzarUrova: () => [mine], vudoVozarEdorErir: refuse("Файл занят") })
    await render(ModesSection, { workspace })
    await button("Изменить mine").click()
    await field("Название").fill(" Новое имя ")
    // A description of blanks counts as none.
    await field("Описание").fill(" ")
    await button("Сохранить режим").click()
    await expect.element(page.getByRole("alert")).toHaveTextContent("Файл занят")
    const { description: _, ...kept } = mine
    // The name goes out trimmed and the description is missing altogether. toStrictEqual matters
    // here: toEqual would also accept a `description` that is undefined.
    expect(desktop.calls("vudoVozarEdorErir")[0]![0].mode).toStrictEqual({ ...kept, name: "Новое имя" })
    // Trimming concerns only the request. After the refusal the field still holds the blanks as
    // typed.
    await expect.element(field("Название")).toHaveValue(" Новое имя ")
  })

  it("after a refusal are saved over what the file says by now", async () => {
    // Reassigned below, and the handler reads it at each call, so the file seems to change while
    // the form is open.
    let stored: ModeEntry = { ...mine, prompt: "a" }
    const desktop = scriptDesktop({ veveVizirAzarUrova: () => [stored], vudoVozarEdorErir: refuse("Изменили в файле") })
    await render(ModesSection, { workspace })
    await button("Изменить mine").click()
    await field("Инструкция режима").fill("б")
    // Both texts change by hand, but the user has edited only the prompt. This tells a field to be
    // refreshed from one to be kept.
    stored = { ...mine, prompt: "от руки", description: "Тоже от руки" }
    await button("Сохранить режим").click()
    // The refusal brings the untouched description up to date, and waiting for it ensures that the
    // second save starts from the new state.
    await expect.element(field("Описание")).toHaveValue("Тоже от руки")
    await button("Сохранить режим").click()
    // Reduced to the two parts that matter: what is to be saved and what it was based on. The
    // first save is based on prompt "a", the second on the text written by hand, and both carry
    // the user's "б".
    const saves = () => desktop.calls("vudoVozarEdorErir").map(([{ mode, shown }]) => ({ mode, shown }))
    const shown = { ...mine, prompt: "a" }
    await expect.poll(saves).toEqual([
      { shown, mode: { ...shown, prompt: "б" } },
      { shown: stored, mode: { ...stored, prompt: "б" } },
    ])
  })

  it("ask before another one takes the place of a text in the form", async () => {
    scriptDesktop({ veveVizirAzarUrova: () => [mine, { id: "other" }] })
    await render(ModesSection, { workspace })
    await button("Изменить mine").click()
    // Nothing has been typed yet, so the other mode opens without a question.
    await button("Изменить other").click()
    await expect.element(field("Название")).toHaveValue("other")
    await field("Инструкция режима").fill("черновик")
    await button("Изменить mine").click()
    // Cancelling leaves both the form of "other" and its text in place.
    await button("Отмена").click()
    await expect.element(field("Инструкция режима")).toHaveValue("черновик")
    await button("Изменить mine").click()
    // Discarding carries out the move that was asked about: the description is now that of "mine".
    await button("Отменить изменения").click()
    await expect.element(field("Описание")).toHaveValue("Моё")

    await field("Инструкция режима").fill("черновик")
    // Closing the form asks the same question as changing to another mode.
    await button("Закрыть форму режима").click()
    await button("Отменить изменения").click()
    // Both fade away, and a second press must not answer again.
    expect(document.querySelector("[role=dialog]:not([inert])")).toBeNull()
  })

  // Each row has the typed name and the mode that must be saved. A taken id gets "-2". The name is
  // stored only where it differs from the id before that suffix: "Review" keeps it beside
  // "review-2", while "summary" is saved with an id alone.
  it.each([
    ["План", { id: "plan-2", name: "План" }],
    ["Review", { id: "review-2", name: "Review" }],
    // Under this name the chat would find the server's own agent.
    ["summary", { id: "summary-2" }],
    ["tester", { id: "tester-2" }],
  ])("named %j take the place of no other agent", async (name, mode) => {
    const desktop = scriptDesktop({
      // There are no stored modes, so no clash in these rows comes from this list; "tester" is
      // taken through `listAgents`.
      veveVizirAzarUrova: () => [],
      listAgents: () => [{ id: "tester" }],
      vudoVozarEdorErir: () => {},
    })
    await render(ModesSection, { workspace })
    await button("Добавить").click()
    await field("Название").fill(name)
    await button("Сохранить режим").click()
    // The poll may look before the request is made, hence the optional access. toStrictEqual also
    // rejects a `name` that is present but undefined.
    await expect.poll(() => desktop.calls("vudoVozarEdorErir")[0]?.[0].mode).toStrictEqual(mode)
  })

  it("of the library tell whether they are current, and an update reloads the chat's agents", async () => {
    // The first two built-in modes, cut down to the fields that are stored.
    const [current, outdated] = builtInModes.map(({ id, description, prompt }) => ({ id, description, prompt }))
    const desktop = scriptDesktop({
      // One is stored as the library has it, the other with an old prompt, so one button is
      // disabled and the other offers the update.
      veveVizirAzarUrova: () => [current!, { ...outdated!, prompt: "старое" }],
      vudoVozarEdorErir: () => {},
    })
    const changed = vi.fn()
    await render(ModesSection, { workspace, changed })
    await expect.element(button("Установлено")).toBeDisabled()
    // Installed modes of the library do not count as the user's own, so the list still says that
    // there are none.
    await expect.element(page.getByText(/Пока нет пользовательских режимов/)).toBeVisible()
    await button("Обновить").click()
    await expect.poll(shownToasts).toContain("Инструкция режима «review» обновлена")
    // The update writes the library's text over the old prompt, for all projects.
    expect(desktop.calls("vudoVozarEdorErir")).toEqual([[{ workspace, scope: "global", mode: outdated }]])
    expect(changed).toHaveBeenCalledOnce()
  })
})

describe("rules", () => {
  // Opens the section, starts an edit of rule "a" and waits until it is reported. The caller gets
  // a function, because the state has to be read again after later steps.
  async function open() {
    const rules = [
      { source: "a.md", content: "текст", editable: true },
      { source: "huge.md", editable: true },
    ]
    // Only the global scope has rules. A change to the project's scope therefore shows an empty
    // list.
    scriptDesktop({ listProjectRules: ({ scope }) => (scope === "global" ? rules : []), deleteProjectRule: () => {} })
    const onDirtyChange = vi.fn()
    await render(RulesSection, { workspace, onDirtyChange })
    // The first button belongs to a.md: huge.md has no content and so no such button.
    await button("Редактировать").first().click()
    await field("Текст правила a").fill("черновик")
    const isDirty = () => onDirtyChange.mock.lastCall?.[0]
    await expect.poll(isDirty).toBe(true)
    return isDirty
  }

  it("without their text have no editor", async () => {
    await open()
    const row = page.getByRole("listitem").filter({ hasText: "huge" })
    await expect.element(row.getByText("Подключённый источник", { exact: true })).toBeVisible()
    // `query` looks once without waiting. That is enough, since the line before has already waited
    // for the row.
    expect(row.getByRole("button", { name: "Редактировать" }).query()).toBeNull()
  })

  it("leave no unsaved change behind when they are removed", async () => {
    const isDirty = await open()
    // The edit is known in two places, the section's callback and the shared `unsavedEdits`.
    // Removing the rule has to clear both, or the user would be asked about a text that no longer
    // exists.
    expect(unsavedEdits.exist).toBe(true)
    await button("Удалить a").click()
    await button("Удалить правило").click()
    await expect.poll(isDirty).toBe(false)
    expect(unsavedEdits.exist).toBe(false)
  })

  it("count the text of a new one also while its form is closed", async () => {
    const onDirtyChange = vi.fn()
    scriptDesktop({ listProjectRules: () => [] })
    await render(RulesSection, { workspace, onDirtyChange })
    await button("Добавить").click()
    await field("Название").fill("Стиль")
    await button("Закрыть форму нового правила").click()
    // The field is really gone, so the unsaved state cannot depend on the form being mounted.
    await expect.element(field("Название")).not.toBeInTheDocument()
    expect(onDirtyChange).toHaveBeenLastCalledWith(true)
  })

  it("ask before another scope drops an edit", async () => {
    const isDirty = await open()
    await button("Этот проект").click()
    // After a refusal to discard, the old scope stays pressed and the edit open.
    await button("Отмена").click()
    await expect.element(button("Все проекты")).toHaveAttribute("aria-pressed", "true")
    await expect.element(field("Текст правила a")).toHaveValue("черновик")
    await button("Этот проект").click()
    await button("Сменить область").click()
    await expect.element(page.getByText("Правил пока нет.")).toBeVisible()
    // Once the change is confirmed the edit is gone and must be reported as such.
    expect(isDirty()).toBe(false)
  })
})

describe("MCP", () => {
  // The field's key returns in the `values` of an installation, and its default is what the dialog
  // starts with.
  const entry = (id: string): RegistryServer => ({
    ...{ id, title: `Сервер ${id}`, description: "", namespace: "test", attributes: [], pageUrl: "https://a.test" },
    installation: { type: "local", fields: [{ key: "environment:A", label: "A", required: true, defaultValue: "1" }] },
  })
  // Named "x-a" while the registry entry has the id "x/a": the two must still be recognised as the
  // same server.
  const server: McpServerView = {
    name: "x-a",
    config: { type: "local", command: ["a"] },
    status: { status: "connected" },
  }

  it("lists a repeated entry once, and drops the next page of an earlier search", async () => {
    // Resolved by hand, so the third page can arrive after the search that replaces it.
    const late = Promise.withResolvers<RegistryPage>()
    scriptDesktop({
      listMcpServers: () => [server],
      // The pages without a query are x/a with cursor "1", then x/a and x/b with cursor "2", then
      // the late one. A search has one result, named after the query.
      listMcpRegistryServers({ query, cursor } = {}) {
        if (query) return { servers: [entry(query)], nextCursor: "9" }
        if (cursor === "2") return late.promise
        return cursor
          ? { servers: ["x/a", "x/b"].map(entry), nextCursor: "2" }
          : { servers: [entry("x/a")], nextCursor: "1" }
      },
    })
    await render(McpSection, { workspace })
    const titles = () =>
      page
        .getByRole("link", { name: /^Сервер/ })
        .elements()
        .map((link) => link.textContent)
    await button("Показать ещё").click()
    // x/a came on both pages but is listed once.
    await expect.poll(titles).toEqual(["Сервер x/a", "Сервер x/b"])
    await expect.element(page.getByRole("listitem").first().getByText("Установлено")).toBeVisible()
    // Asks for the page behind cursor "2", which stays unanswered while the search begins.
    await button("Показать ещё").click()
    await field("Поиск расширений").fill(" found ")
    await expect.poll(titles).toEqual(["Сервер found"])
    late.resolve({ servers: [entry("late")] })
    // The search has its own next page, cursor "9", so the button must be usable again although
    // the old request was still open.
    await expect.element(button("Показать ещё")).toBeEnabled()
    expect(titles()).toEqual(["Сервер found"])
  })

  it("keeps the install dialog and its values through a refusal", async () => {
    scriptDesktop({
      listMcpServers: () => [],
      listMcpRegistryServers: () => ({ servers: [entry("x/c")] }),
      // The refusal names the value it received, so the message below proves that the typed "2"
      // was sent and not the default.
      installMcpRegistryServer: ({ values }) => refuse(`Не годится: ${values?.["environment:A"]}`)(),
    })
    await render(McpSection, { workspace })
    await button("Установить").click()
    await expect.element(page.getByLabelText("A", { exact: true })).toHaveValue("1")
    await page.getByLabelText("A", { exact: true }).fill("2")
    await userEvent.keyboard("{Enter}")
    await expect.poll(shownToasts).toContain("Не годится: 2")
    // A dialog that was closed or reset would have lost this value.
    await expect.element(page.getByLabelText("A", { exact: true })).toHaveValue("2")
  })

  it("switches a server on and off without a word about its command", async () => {
    // A line break inside an argument and an empty last argument are easily lost when a command
    // passes through a text field.
    const config = { type: "local", command: ["sh", "-c", "export A=1\nexec cat", ""], timeout: 5 } as const
    // Copies the command into an array that can be changed, as the record's type expects; `config`
    // is readonly through `as const`.
    const stored = { ...server, config: { ...config, command: [...config.command] } }
    const desktop = scriptDesktop({
      listMcpServers: () => [stored],
      listMcpRegistryServers: () => ({ servers: [] }),
      saveMcpServer: () => stored,
    })
    await render(McpSection, { workspace })
    await tab("Редактировать MCP").click()
    await button("Изменить x-a").click()
    await page.getByRole("checkbox", { name: "Включён" }).click()
    await button("Сохранить").click()
    // Without `enabled` a server counts as on, so one click sends false. The rest goes back
    // exactly as it was, with the earlier config as `shown`.
    const sent = { workspace, scope: "global", name: "x-a", config: { ...config, enabled: false }, shown: config }
    await expect.poll(() => desktop.calls("saveMcpServer")).toEqual([[sent]])
  })

  it("guards the edit of a server until it is discarded", async () => {
    // The handler reads this variable at each call, so the change below reaches the next listing.
    let { config } = server
    scriptDesktop({ listMcpServers: () => [{ ...server, config }], listMcpRegistryServers: () => ({ servers: [] }) })
    const onDirtyChange = vi.fn()
    await render(McpSection, { workspace, onDirtyChange })
    await tab("MCP Расширения").click()
    await userEvent.keyboard("{ArrowLeft}")
    await expect.element(tab("Редактировать MCP")).toHaveFocus()
    await button("Изменить x-a").click()
    await field("Рабочая папка").fill("/other")
    // A server with an unsaved edit cannot be removed.
    await expect.element(button("Удалить x-a")).toBeDisabled()
    // The command changes on the host during the edit. After the return to the tab it comes from
    // the host, while the folder the user typed is kept.
    config = { type: "local", command: ["b"] }
    await tab("MCP Расширения").click()
    expect(onDirtyChange).toHaveBeenLastCalledWith(true)
    await tab("Редактировать MCP").click()
    await expect.element(field("Команда")).toHaveValue("b")
    await expect.element(field("Рабочая папка")).toHaveValue("/other")
    await button("Закрыть").click()
    await button("Отменить изменения").click()
    await expect.poll(() => onDirtyChange.mock.lastCall).toEqual([false])
  })
})

describe("skills", () => {
  const path = "/skill/mine/SKILL.md"

  // In both rows the file has revision "second" after the first save. If it holds the text just
  // sent, the next save builds on "second". If it holds another text, the save still names
  // "first", the revision the user actually saw.
  it.each([
    ["its own text", "новое", "second"],
    ["somebody else's", "чужое", "first"],
  ])("after a failed activation save over the right revision when the file holds %s", async (_, onDisk, revision) => {
    let file = { markdown: "старое", revision: "first" }
    const desktop = scriptDesktop({
      listCustomSkills: () => [{ name: "mine", path }],
      readCustomSkill: (name) => ({ status: "ready", name, path, ...file }),
      // Writes the file and then reports that the server did not take it over, so the outcome is
      // neither a plain success nor a refusal.
      saveCustomSkill() {
        file = { markdown: onDisk, revision: "second" }
        return { status: "activation_failed", path, message: "сервер не ответил" }
      },
    })
    await render(SkillsSection, { workspace })
    await tab("Пользовательские").click()
    await button("Редактировать").click()
    await field("Содержимое /mine").fill("новое")
    await button("Сохранить").click()
    await expect.element(page.getByRole("alert")).toHaveTextContent("Файл сохранён, но сервер не ответил")
    await button("Сохранить").click()
    expect(desktop.calls("saveCustomSkill").map(([request]) => request.revision)).toEqual(["first", revision])
  })

  it("are not created under a name that breaks the pattern", async () => {
    const desktop = scriptDesktop({ createSkill: () => ({ status: "unavailable", message: "Уже есть" }) })
    await render(SkillsSection, { workspace })
    await tab("Пользовательские").click()
    await field("Описание").fill("а")
    await field("Инструкции").fill("б")
    // Both names are submitted, but only the second may reach the host. The alert comes from its
    // answer, so by then the first attempt is over too.
    for (const name of ["Bad--name", "good-name"]) {
      await field("Имя").fill(name)
      await button("Создать навык").click()
    }
    await expect.element(page.getByRole("alert")).toHaveTextContent("Уже есть")
    expect(desktop.calls("createSkill").map(([{ name }]) => name)).toEqual(["good-name"])
  })

  it("are searched without the user's own, and follow only notices that concern the project", async () => {
    // "mine" and "lint" both contain "in", but "mine" is the user's own and must be left out;
    // "deploy" does not match.
    const skills = ["mine", "deploy", "lint"].map((name) => ({ name, location: path, content: "" }))
    const desktop = scriptDesktop({ listSkills: () => skills, listCustomSkills: () => [{ name: "mine", path }] })
    await render(SkillsSection, { workspace })
    await tab("Локальные").click()
    // The blanks and the capitals must not matter to the search.
    await field("Поиск навыков").fill(" IN ")
    await expect
      .poll(() =>
        page
          .getByText(/^\/\w+$/)
          .elements()
          .map((name) => name.textContent),
      )
      .toEqual(["/lint"])
    const elsewhere = { kind: "local", directory: "/other" } as const
    // A project notice for another directory is ignored, while a global one concerns every
    // project. With the first listing that makes two calls.
    desktop.emit("onSkillsChanged", { workspace: elsewhere, scope: "project" })
    desktop.emit("onSkillsChanged", { workspace: elsewhere, scope: "global" })
    await answered()
    expect(desktop.calls("listSkills")).toHaveLength(2)
  })
})
