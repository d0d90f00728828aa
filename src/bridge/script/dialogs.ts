/** What the page shows in the system's place: a typed path where there is no picker, a download, a lost host. */

import type { PageCalls } from "../shell-wire.ts"
import { element, mountOverlay } from "./overlay.ts"

function showDialog(title: string, ...content: Node[]): HTMLDialogElement {
  const form = element("form", { method: "dialog" }, element("h2", {}, title), ...content)
  const dialog = element("dialog", { ariaLabel: title }, form)
  const holder = mountOverlay(dialog)
  dialog.addEventListener("close", () => holder.remove())
  // The page's own Escape and shortcuts are not meant while this dialog is up.
  dialog.addEventListener("keydown", (event) => event.stopPropagation())
  dialog.showModal()
  return dialog
}

export function askPath({ title, value, problem }: Parameters<PageCalls["askPath"]>[0]): Promise<string | undefined> {
  const input = element("input", { value, ariaLabel: "Полный путь", required: true, spellcheck: false })
  const cancel = element("button", { type: "button" }, "Отмена")
  const dialog = showDialog(
    title,
    element("p", {}, "Введите полный путь."),
    input,
    ...(problem ? [element("p", { role: "alert" }, problem)] : []),
    element("footer", {}, cancel, element("button", { type: "submit", value: "chosen" }, "Выбрать")),
  )
  input.setSelectionRange(value.length, value.length)
  cancel.addEventListener("click", () => dialog.close())
  return new Promise((resolve) => {
    dialog.addEventListener("close", () => resolve(dialog.returnValue === "chosen" ? input.value : undefined))
  })
}

/** It can be dismissed, so that a draft on the page can still be copied. */
export function showDisconnected() {
  showDialog(
    "Нет связи с Zodez Idez",
    element(
      "p",
      {},
      "Приложение закрыто или этот адрес уже использован. Запустите его снова: вы получите новый адрес.",
    ),
    element("footer", {}, element("button", { type: "submit" }, "Закрыть")),
  )
}

const DOWNLOAD_START_MS = 60_000

export function download(fileName: string, bytes: Uint8Array) {
  const href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>]))
  element("a", { href, download: fileName }).click()
  setTimeout(() => URL.revokeObjectURL(href), DOWNLOAD_START_MS)
}
