/*
 * Mounts the kit's controls in a real browser and checks what a user and the owning component can
 * observe. Callbacks are mocks whose recorded calls are compared whole, so an extra call fails
 * too. Results that arrive after a render or a timer are polled, while those expected at once are
 * read directly.
 */
import "../../testing/styles.ts"
import { afterEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import { Button, CopyButton, RollingText, SearchField, ToggleSwitch } from "../index.ts"

afterEach(() => vi.restoreAllMocks())

test("a switch reports the wish but shows only what its owner says", async () => {
  const onchange = vi.fn()
  const screen = await render(ToggleSwitch, { label: "Звук", checked: false, onchange })
  // The click reports `true`, yet the box stays unchecked until the owner passes the new value
  // down.
  await page.getByLabelText("Звук").click()
  expect(onchange.mock.calls).toEqual([[true]])
  await expect.element(page.getByLabelText("Звук")).not.toBeChecked()
  await screen.rerender({ checked: true })
  await expect.element(page.getByLabelText("Звук")).toBeChecked()
})

test("a switch follows an owner that agrees at once", async () => {
  // The props are reactive state, so the callback's write reaches the switch without a `rerender`.
  const props = $state({ label: "Звук", checked: false, onchange: (checked: boolean) => (props.checked = checked) })
  await render(ToggleSwitch, props)
  await page.getByLabelText("Звук").click()
  await expect.element(page.getByLabelText("Звук")).toBeChecked()
})

test("a busy button takes no clicks", async () => {
  const onclick = vi.fn()
  await render(Button, { busy: true, onclick })
  // Without `force` the click would wait for the button to become enabled and time out.
  await page.getByRole("button").click({ force: true })
  expect(onclick).not.toHaveBeenCalled()
})

test("the search field's cross clears it and goes", async () => {
  await render(SearchField)
  await page.getByLabelText("Поиск", { exact: true }).fill("платеж")
  await page.getByLabelText("Очистить поиск").click()
  await expect.element(page.getByLabelText("Поиск")).toHaveValue("")
})

test.each([
  ["the clipboard takes it", true, false, "Скопировано"],
  ["only the selection works", false, true, "Скопировано"],
  ["nothing works", false, false, "Не удалось скопировать"],
])("copying when %s", async (_, clipboardWorks, commandWorks, label) => {
  const write = vi.spyOn(navigator.clipboard, "writeText")
  if (clipboardWorks) write.mockResolvedValue()
  else write.mockRejectedValue(new Error("refused"))
  vi.spyOn(document, "execCommand").mockReturnValue(commandWorks)
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  await render(CopyButton, { text: "текст" })
  const button = page.getByRole("button").element()
  const labels: (string | null)[] = []
  // The label changes back by itself, so a poll of the current value could miss the first change;
  // the observer records both.
  new MutationObserver(() => labels.push(button.ariaLabel)).observe(button, { attributeFilter: ["aria-label"] })

  await page.getByRole("button").click()
  await expect.poll(() => labels).toEqual([label, "Скопировать"])
  expect(write).toHaveBeenCalledWith("текст")
  // One success by either route keeps the console quiet; a warning comes only when both fail.
  expect(warn).toHaveBeenCalledTimes(clipboardWorks || commandWorks ? 0 : 1)
  expect(document.querySelector("textarea")).toBeNull()
})

test("a rolling text rolls within one subject and swaps between subjects", async () => {
  const screen = await render(RollingText, { text: "Читаю", identity: "a", animateInitial: false })
  const shown = () => screen.container.textContent.replace(/\s+/g, " ").trim()
  await screen.rerender({ text: "Пишу" })
  // Both texts are in the page while the roll runs, and the old one leaves at its end.
  expect(shown()).toBe("Читаю Пишу")
  await expect.poll(shown).toBe("Пишу")
  await screen.rerender({ text: "Ищу", identity: "b" })
  // Read without polling: a new `identity` must leave no old text even for a moment.
  expect(shown()).toBe("Ищу")
})
