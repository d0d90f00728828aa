/*
 * Drives one test page, `Layers`, through dialogs, menus, tooltips and toasts with real pointer
 * and keyboard input. Each test mounts it anew through `show`, and the page hands the user's
 * choices to the `report` mock, whose calls are compared whole. The theme and the toast list live
 * outside the mounted page, so they are reset after each test. Most checks follow the focus,
 * because it shows which layer is in charge.
 */
import { afterEach, describe, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import { axeViolations } from "../../testing/axe.ts"
import { button } from "../../testing/button.ts"
import { setTheme } from "../../testing/styles.ts"
import Layers from "../testing/layers.svelte"
import { toasts } from "../toast/toasts.svelte.ts"

const dialog = (name: string) => page.getByRole("dialog", { name })
const menuItem = (name: string) => page.getByRole("menuitem", { name })
/**
 * A locator searches anew at each use, so it can be made before anything is rendered.
 */
const dropdown = dialog("Выпадающее меню")

async function show() {
  const report = vi.fn()
  const screen = await render(Layers, { report })
  return { report, screen }
}

afterEach(() => {
  setTheme("light")
  for (const { id } of toasts.items) toasts.dismiss(id)
})

describe("dialogs", () => {
  test("of two, only the upper obeys Escape; a toast can be closed; the focus goes back step by step", async () => {
    const { screen } = await show()
    await button("Открыть").click()
    await button("Спросить").click()
    await expect.element(page.getByLabelText("Название")).toHaveFocus()
    // The role query sees only what assistive technology sees, so a lower dialog that is merely
    // hidden counts as absent.
    await expect.element(dialog("Нижний")).not.toBeInTheDocument()

    toasts.error("Не удалось")
    // The toast must stay within reach while dialogs make the page behind them inert.
    await button("Закрыть уведомление").click()
    expect(toasts.items).toEqual([])

    await userEvent.keyboard("{Escape}")
    await expect.element(dialog("Верхний")).not.toBeInTheDocument()
    await expect.element(button("Спросить")).toHaveFocus()
    // The lower dialog is still open, so the page must not come back to life yet.
    expect(screen.container.inert).toBe(true)

    await userEvent.keyboard("{Escape}")
    await expect.element(button("Открыть")).toHaveFocus()
    // `null` means that the attribute is gone, not that it was set to `false`.
    expect([screen.container.inert, screen.container.ariaHidden]).toEqual([false, null])
  })

  test("Tab circles through the enabled controls", async () => {
    await show()
    await button("Открыть").click()
    await button("Спросить").click()
    await userEvent.tab()
    await expect.element(button("Отмена")).toHaveFocus()
    // The second Tab is already back at the field: the ring has two stops here, and Shift walks it
    // the other way.
    await userEvent.tab()
    await expect.element(page.getByLabelText("Название")).toHaveFocus()
    await userEvent.tab({ shift: true })
    await expect.element(button("Отмена")).toHaveFocus()
  })

  test("a confirmation takes only a valid text, trimmed, and holds still while busy", async () => {
    const { report, screen } = await show()
    await button("Открыть").click()
    await button("Спросить").click()
    // The blank makes the text invalid, so Enter shows the error and reports nothing; the single
    // call checked below proves it.
    await userEvent.keyboard("a b{Enter}")
    await expect.element(page.getByRole("alert")).toHaveTextContent("Без пробелов")
    await page.getByLabelText("Название").fill(" fix ")
    await expect.element(page.getByText("Итоговая ветка: z/fix")).toBeVisible()
    await userEvent.keyboard("{Enter}")
    // The prefix `z/` belongs to the preview only; the owner gets the bare trimmed text.
    expect(report.mock.calls).toEqual([["fix"]])

    await screen.rerender({ busy: true })
    await userEvent.keyboard("{Escape}")
    await expect.element(button("Создаём")).toBeDisabled()
    // Svelte makes a leaving element inert, so this shows that Escape did not even start the
    // closing. Mere presence would prove little, as a closing dialog stays for its transition.
    expect(dialog("Верхний").element()).not.toHaveAttribute("inert")
  })

  test("a held key goes on typing, but presses no button", async () => {
    const { report } = await show()
    button("Открыть").element().focus()
    // Twenty keydowns without a release: the first presses the button, and the repeats fall on the
    // focused button of the new dialog, where `ignoreHeldKeys` swallows them.
    await userEvent.keyboard("{Enter>20/}")
    await expect.element(button("Спросить")).toHaveFocus()
    await userEvent.keyboard("{Enter}")
    await expect.element(page.getByLabelText("Название")).toHaveFocus()
    // Three keydowns of `a` type three letters, while twenty of Enter confirm just once.
    await userEvent.keyboard("{a>3/}{Enter>20/}")
    expect(report.mock.calls).toEqual([["aaa"]])
  })

  test("a menu inside a dialog can be used, and its Escape leaves the dialog open", async () => {
    const { report } = await show()
    await button("Открыть").click()
    await button("Хост").click()
    await button("Вельто Про").click()
    expect(report.mock.calls).toEqual([["a"]])
    await userEvent.keyboard("{Escape}")
    await expect.element(dropdown).not.toBeInTheDocument()
    // The trigger lies inside the dialog, so the focus on it also shows that the dialog survived.
    await expect.element(button("Хост")).toHaveFocus()
  })

  test("one that a menu opened gives the focus back to the menu's trigger", async () => {
    await show()
    await button("Модель").click()
    await button("Новая ветка").click()
    await button("Отмена").click()
    // The menu's own item is gone by now, so the focus has to return to what opened the menu.
    await expect.element(button("Модель")).toHaveFocus()
  })
})

describe("menus", () => {
  test("a dropdown searches its groups, offers the selected item's chips, and closes on a press outside", async () => {
    const { report } = await show()
    await button("Модель").click()
    await expect.element(page.getByPlaceholder("Поиск")).toHaveFocus()
    // The menu is moved out of its place in the page, so that no container clips it.
    expect(dropdown.element().parentElement).toHaveClass("app-shell")
    await dropdown.getByRole("button", { name: "High", disabled: false }).click()
    expect(report.mock.calls).toEqual([["a/high"]])

    await page.getByPlaceholder("Поиск").fill("  МИНИ ")
    // The search ignores case and outer blanks and drops groups without a match. The action `Новая
    // ветка` is no search result and stays even when nothing is found.
    expect(dropdown.element()).toHaveTextContent("Быстрые Вельто Мини new High Новая ветка")
    await page.getByPlaceholder("Поиск").fill("нет такой")
    expect(dropdown.element()).toHaveTextContent("Ничего не найдено Новая ветка")

    await page.elementLocator(document.body).click({ position: { x: 900, y: 500 } })
    await expect.element(dropdown).not.toBeInTheDocument()
  })

  test("a held key opens a menu, but chooses nothing", async () => {
    const { report } = await show()
    button("Команды").element().focus()
    await userEvent.keyboard("{Enter>20/}")
    await expect.element(menuItem("Закрепить")).toHaveFocus()
    expect(report.mock.calls).toEqual([])
  })

  test("a context menu stays in the window, and its keys skip what is disabled", async () => {
    const { report } = await show()
    await button("Команды").click()
    await expect.element(menuItem("Закрепить")).toHaveFocus()
    const corner = () => page.getByRole("menu").element().getBoundingClientRect()
    // The menu's edges rest 8 pixels from the window's, the gap that `keepInside` leaves. The
    // place is polled because it may settle a moment after opening.
    await expect.poll(() => [corner().right, corner().bottom]).toEqual([innerWidth - 8, innerHeight - 8])
    await userEvent.keyboard("{ArrowUp}{Enter}")
    expect(report.mock.calls).toEqual([["Удалить"]])
    await expect.element(button("Команды")).toHaveFocus()
  })
})

test("a tooltip shows for pointer and keyboard, and the pointer can enter an interactive one", async () => {
  await show()
  await button("Команды").hover()
  await expect.element(page.getByRole("tooltip")).toHaveTextContent("Подсказка")
  await button("История").hover()
  await expect.element(page.getByRole("tooltip")).not.toBeInTheDocument()
  await dialog("Коммит").click()
  // Being inside the popup kept it open; only moving the pointer away closes it.
  await page.elementLocator(document.body).hover({ position: { x: 900, y: 500 } })
  await expect.element(dialog("Коммит")).not.toBeInTheDocument()

  // The focus starts one control earlier, so that a real Tab press brings it to the trigger.
  button("Модель").element().focus()
  await userEvent.tab()
  await expect.element(page.getByRole("tooltip")).toBeVisible()
})

test.each(["light", "dark"] as const)(
  "axe finds nothing in menus, dialogs and toasts in the %s theme",
  async (theme) => {
    setTheme(theme)
    await show()
    await button("Команды").click()
    expect(await axeViolations()).toEqual([])
    await button("Модель").click()
    expect(await axeViolations()).toEqual([])
    await button("Новая ветка").click()
    // The invalid text brings up the error message, so its colours are checked too.
    await userEvent.keyboard("a b")
    for (const kind of ["success", "warning", "error", "info"] as const) toasts[kind]("Текст")
    expect(await axeViolations()).toEqual([])
  },
)
