/**
 * The context menu of text fields, drawn in the page because the browser's own offers its developer tools and speaks
 * its own language. The field keeps the focus and its selection while the menu is open.
 */

import { afterPage } from "./after-page.ts"
import { element, mountOverlay } from "./overlay.ts"

/**
 * Each object becomes one block of the menu and each key one entry, in the order written. The key
 * travels as the button's `value` to `isEnabled` and `execCommand`, so it must be a real command
 * name. Only `paste` goes another way.
 */
const GROUPS = [
  { undo: "Отменить", redo: "Повторить" },
  { cut: "Вырезать", copy: "Копировать", paste: "Вставить", delete: "Удалить" },
  { selectAll: "Выделить всё" },
]
const TEXT_INPUTS = ["text", "search", "url", "tel", "email", "password", "number"]

const isField = (target: unknown) => target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

/**
 * A read-only or disabled field and an input such as a checkbox answer false, so a right click
 * there opens no menu at all. A child of an editable element counts too, because
 * `isContentEditable` is inherited.
 */
function isTextEditingContextMenuTarget(target: unknown): target is HTMLElement {
  if (!isField(target)) return target instanceof HTMLElement && target.isContentEditable
  return !target.readOnly && !target.disabled && (target.type === "textarea" || TEXT_INPUTS.includes(target.type))
}

function isEnabled(action: string, target: HTMLElement): boolean {
  // The clipboard can be read only asynchronously, while the menu is drawn at once, so paste is
  // offered without a look at it.
  if (action === "paste") return true
  if (action === "undo" || action === "redo") return document.queryCommandEnabled(action)
  if (action === "selectAll") return (isField(target) ? target.value : target.textContent) !== ""
  const hasSelection = String(getSelection()) !== ""
  // In a password field a selection enables only deletion; cut and copy stay disabled, so its text
  // does not reach the clipboard.
  return hasSelection && (action === "delete" || !(isField(target) && target.type === "password"))
}

/** A script may not run the paste command, so the page gets the event that it would have caused, pictures included. */
async function paste(target: HTMLElement) {
  const clipboardData = new DataTransfer()
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type)
      // Text keeps its type; anything else becomes a file named after its type, so `image/png`
      // arrives as `image.png`.
      if (type.startsWith("text/")) clipboardData.setData(type, await blob.text())
      else clipboardData.items.add(new File([blob], type.replace("/", "."), { type }))
    }
  }
  const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true })
  const text = clipboardData.getData("text/plain")
  // `dispatchEvent` answers false when a listener cancelled the event, which means the page did
  // the pasting itself. Otherwise the text is inserted here, because a scripted event brings no
  // default action.
  if (target.dispatchEvent(event) && text) document.execCommand("insertText", false, text)
}

function drawMenu(target: HTMLElement): HTMLMenuElement {
  const entry = ([action, label]: [string, string]) =>
    element(
      "button",
      { role: "menuitem", value: action, tabIndex: -1, ariaDisabled: `${!isEnabled(action, target)}` },
      label,
    )
  // Each group brings a separator before it and `slice(1)` drops the very first, so three groups
  // get two.
  const rows = GROUPS.flatMap((group) => [element("hr"), ...Object.entries(group).map(entry)]).slice(1)
  return element("menu", { role: "menu", ariaLabel: "Правка", popover: "manual" }, ...rows)
}

function openMenu(target: HTMLElement, x: number, y: number) {
  const menu = drawMenu(target)
  // Everything outside a modal dialog is inert.
  const holder = mountOverlay(menu, target.closest("dialog") ?? document.body)
  // The menu must be shown before it is placed: a hidden popover measures 0, and neither edge
  // would be respected.
  menu.showPopover()
  // Kept inside horizontally, but flipped above the pointer vertically. In a window 1000 wide, x =
  // 900 with a menu 184 wide gives 816. In one 800 high, y = 700 with a menu 230 high gives 470.
  menu.style.left = `${Math.max(0, Math.min(x, innerWidth - menu.offsetWidth))}px`
  menu.style.top = `${Math.max(0, y + menu.offsetHeight > innerHeight ? y - menu.offsetHeight : y)}px`

  // Disabled entries are left out, so neither pointer nor arrows can reach them. Paste is always
  // enabled, so the list is not empty.
  const entries = [...menu.querySelectorAll<HTMLButtonElement>('[aria-disabled="false"]')]
  const entryOf = (event: Event) => entries.find((entry) => event.composedPath().includes(entry))
  let active: HTMLButtonElement | undefined
  const activate = (entry: HTMLButtonElement | undefined) => {
    active?.classList.remove("active")
    active = entry
    active?.classList.add("active")
  }

  // One abort takes all the window listeners below away together.
  const open = new AbortController()
  const close = () => {
    open.abort()
    holder.remove()
  }
  const choose = (entry: HTMLButtonElement | undefined) => {
    // A click on a separator or a disabled entry finds nothing and leaves the menu open.
    if (!entry) return
    close()
    if (entry.value === "paste") paste(target).catch(reportError)
    else document.execCommand(entry.value)
  }
  const on = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, listener, { capture: true, signal: open.signal })
  const swallow = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  for (const name of ["pointerdown", "mousedown"] as const) {
    // A press inside is cancelled, or the field would lose focus and selection. One outside closes
    // the menu and still does its work on the page.
    on(name, (event) => (event.composedPath().includes(menu) ? swallow(event) : close()))
  }
  for (const name of ["blur", "resize", "wheel", "contextmenu"] as const) on(name, close)
  on("pointermove", (event) => activate(entryOf(event)))
  on("click", (event) => {
    swallow(event)
    choose(entryOf(event))
  })
  on("keydown", (event) => {
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0
    // Any key but these four closes the menu and goes on to the field, so typing continues.
    if (step || event.key === "Enter" || event.key === "Escape") swallow(event)
    // With nothing active, down takes index 0 and up takes -1, the last. With four entries, down
    // from 3 gives 4 % 4 = 0 and up from 0 gives -1, so both directions wrap.
    if (step) activate(entries.at(active ? (entries.indexOf(active) + step) % entries.length : Math.min(step, 0)))
    else if (event.key === "Enter" && active) choose(active)
    else close()
  })
}

export function installTextEditingContextMenu() {
  afterPage("contextmenu", (event) => {
    // A cancelled event means that the page has shown a menu of its own or wants none.
    if (event.defaultPrevented) return
    event.preventDefault()
    const [target] = event.composedPath()
    if (isTextEditingContextMenuTarget(target)) openMenu(target, event.clientX, event.clientY)
  })
}
