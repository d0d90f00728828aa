/*
 * Drives the whole settings page in a browser against a scripted desktop, mostly to check that
 * unsaved edits survive attempts to leave them. `open` mounts the page for project "/a" and
 * returns the spies together with `select`, which hands the mounted page another project. The
 * tests then act through clicks and keys, and read the outcome from the screen, the recorded
 * desktop calls and the shared stores. Those stores outlive a single test.
 */
import "../testing/styles.ts"
import { expect, it, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { ExecutionSettings } from "../../bridge/records/agent-settings.ts"
import { toasts } from "../kit/toast/toasts.svelte.ts"
import { appearanceStore } from "../render/appearance/appearance-store.svelte.ts"
import { themeStore } from "../render/appearance/theme-store.svelte.ts"
import { button } from "../testing/button.ts"
import { type DesktopScript, scriptDesktop } from "../testing/scripted-desktop.ts"
import type { SectionValue } from "./frame/sections.ts"
import SettingsPage from "./settings-page.svelte"

const project = (directory: string) => ({ workspace: { kind: "local", directory } as const, directory })
/**
 * Locators are looked up anew at each use, so these two can be shared although every test mounts
 * its own page.
 */
const shell = page.getByRole("textbox", { name: "Оболочка" })
const dialog = page.getByRole("dialog")

async function open(initialSection: SectionValue, script: DesktopScript = {}) {
  // Toasts left by an earlier test would otherwise be counted by the test that compares the whole
  // list.
  for (const { id } of toasts.items) toasts.dismiss(id)
  const desktop = scriptDesktop({
    // The directory is part of the value, so "/b/sh" in the field proves that the settings of the
    // second project are the ones shown.
    getExecutionSettings: ({ workspace }) => ({ shell: workspace.kind === "local" ? `${workspace.directory}/sh` : "" }),
    saveExecutionSettings() {},
    ...script,
  })
  const [close, useSkill] = [vi.fn(), vi.fn()]
  await page.viewport(1100, 700)
  const { container, rerender } = await render(SettingsPage, { ...project("/a"), initialSection, close, useSkill })
  container.style.height = "100%"
  return { desktop, close, useSkill, select: (directory: string) => rerender(project(directory)) }
}

it("a declined change of project is not asked again, and is made once the draft is saved", async () => {
  const { desktop, select } = await open("execution")
  await shell.fill(" draft ")
  await select("/b")
  await expect.element(dialog.getByText("настройки другого проекта будут загружены", { exact: false })).toBeVisible()
  await button("Отмена").click()
  await expect.element(dialog).not.toBeInTheDocument()

  // No second `select` follows: the page already has "/b" in its props and moves on once nothing
  // is unsaved.
  await button("Сохранить").click()
  await expect.element(shell).toHaveValue("/b/sh")
  // The draft must go to "/a", the project it was typed for, although "/b" had been selected
  // before the save.
  expect(desktop.calls("saveExecutionSettings")).toMatchObject([[{ workspace: { directory: "/a" } }]])
})

it("a change of project takes the place of a waiting change of section", async () => {
  const { select } = await open("execution")
  await shell.fill("draft")
  await button(/^Git/).click()
  await select("/b")
  await button("Отменить изменения").click()
  // The shell field exists only if the execution section is still open, so this shows both that
  // the project changed and that the move to Git was forgotten.
  await expect.element(shell).toHaveValue("/b/sh")
})

it("Escape asks before it closes over a draft, and in the question it only cancels", async () => {
  const { close } = await open("execution")
  await shell.fill("draft")
  await userEvent.keyboard("{Escape}")
  await expect.element(dialog).toBeVisible()
  // With the question open, this key answers it with a cancel and must not reach the page behind
  // it. The third press asks again, and discarding then closes the page once.
  await userEvent.keyboard("{Escape}")
  await expect.element(dialog).not.toBeInTheDocument()
  expect(close).not.toHaveBeenCalled()
  await userEvent.keyboard("{Escape}")
  await button("Отменить изменения").click()
  expect(close).toHaveBeenCalledOnce()
})

it("a failed load can be repeated, and the failure of an earlier project's is dropped", async () => {
  const loads = [1, 2, 3].map(() => Promise.withResolvers<ExecutionSettings>())
  const waiting = [...loads]
  // Loads take the promises in the order they are made: the first for "/a", the second for "/b",
  // the third for the repeat.
  const { select } = await open("execution", { getExecutionSettings: () => waiting.shift()!.promise })
  await select("/b")
  loads[0]!.reject(new Error("Поздно"))
  // The rejection is no `Error`, so the toast shows the fallback text. "Поздно" belongs to the
  // project that was left and must raise no toast, which leaves exactly one.
  loads[1]!.reject("not an error")
  await button("Повторить").click()
  loads[2]!.resolve({ shell: "zsh" })
  await expect.element(shell).toHaveValue("zsh")
  expect(toasts.items.map(({ message }) => message)).toEqual(["Не удалось загрузить настройки выполнения"])
})

it("only what was changed is sent, and an emptied depth not as 0", async () => {
  const { desktop } = await open("execution")
  const sent = () => desktop.calls("saveExecutionSettings").map(([{ settings }]) => settings)
  await page.getByRole("spinbutton", { name: "Глубина вложенности субагентов" }).clear()
  await button("Сохранить").click()
  await page.getByRole("spinbutton", { name: "Ширина, px" }).fill("100")
  await shell.fill(" zsh ")
  await button("Сохранить").click()
  // The first save carries the depth alone, as null. The second no longer repeats it, and sends
  // the shell trimmed and the width as the number 100.
  expect(sent()).toEqual([{ subagentDepth: null }, { shell: "zsh", imageAttachment: { maxWidth: 100 } }])
})

it("a skill that is written or edited is not lost by another tab, Escape or a used skill", async () => {
  const read = { status: "ready", name: "mine", path: "/s/mine/SKILL.md", markdown: "Было", revision: "1" } as const
  const { close, useSkill } = await open("skills", {
    listSkills: () => [{ name: "other", location: "/o", content: "" }],
    listCustomSkills: () => [{ name: "mine", path: read.path }],
    readCustomSkill: () => read,
  })
  const tab = (name: string) => page.getByRole("tab", { name }).click()
  const name = page.getByRole("textbox", { name: "Имя" })
  const editor = page.getByRole("textbox", { name: "Содержимое /mine" })
  // Each way out must raise the question, and a cancel must leave the edit in place for the next
  // attempt.
  const leaveAndStay = async (leave: () => Promise<unknown>) => {
    await leave()
    await expect.element(dialog).toBeVisible()
    await button("Отмена").click()
    await expect.element(dialog).not.toBeInTheDocument()
  }
  await tab("Пользовательские")
  await name.fill("notes")
  await leaveAndStay(() => userEvent.keyboard("{Escape}"))
  await leaveAndStay(() => button("Закрыть форму нового навыка").click())
  await expect.element(name).toHaveValue("notes")
  await button("Закрыть форму нового навыка").click()
  await button("Отменить изменения").click()

  await button("Редактировать").click()
  await editor.fill("Стало")
  // Switching tabs asks nothing, yet the edit made on the other tab still guards against using a
  // skill from here.
  await tab("Локальные")
  await leaveAndStay(() => button("Использовать").click())
  await tab("Пользовательские")
  await leaveAndStay(() => button("Редактировать").click())
  await expect.element(editor).toHaveValue("Стало")
  expect([close, useSkill].map(({ mock }) => mock.calls)).toEqual([[], []])

  // Typing the original text back leaves nothing unsaved, so Escape closes the page without a
  // question.
  await editor.fill("Было")
  await userEvent.keyboard("{Escape}")
  expect(close).toHaveBeenCalledOnce()
})

it("the keys walk around the themes", async () => {
  await open("appearance")
  await page.getByText("Как в системе").click()
  // Each step starts from the theme before it. From "system" at the end ArrowRight wraps to
  // "light", and ArrowUp wraps back.
  const keys = { ArrowRight: "light", ArrowUp: "system", Home: "light", ArrowDown: "dark", End: "system" }
  for (const [key, theme] of Object.entries(keys)) {
    await userEvent.keyboard(`{${key}}`)
    // Selection and focus have to move together, so the store and the focused radio are compared
    // at once.
    expect([themeStore.selected, (document.activeElement as HTMLInputElement).value]).toEqual([theme, theme])
  }
})

it("imports a theme of its own by Enter, and lists it; Escape closes only the menu", async () => {
  const { close } = await open("appearance")
  const text = 'dirod-avedi-d1:{"codeThemeId":"mine","theme":{"accent":"#112233"}}'
  await button("Импорт").click()
  // The same text with a leading space is refused, and the dialog stays open with its message.
  await dialog.getByRole("textbox").fill(` ${text}`)
  await userEvent.keyboard("{Enter}")
  await expect.element(dialog.getByText("Нужна корректная строка", { exact: false })).toBeVisible()
  await dialog.getByRole("textbox").fill(text)
  await userEvent.keyboard("{Tab}{Enter}")
  await expect.element(dialog).not.toBeInTheDocument()
  expect(appearanceStore.accent).toBe("#112233")

  await button("Тема подсветки: mine").click()
  await expect.element(dialog.getByRole("button").last()).toHaveTextContent("mine ✓")
  await expect.element(dialog.getByRole("button").first()).toHaveFocus()
  await userEvent.keyboard("{Escape}")
  await expect.element(dialog).not.toBeInTheDocument()
  // The Escape that closed the menu must not travel on and close the settings page too.
  expect(close).not.toHaveBeenCalled()
})
