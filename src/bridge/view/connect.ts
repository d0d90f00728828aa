/**
 * The shell's share of an embedded view's isolated script: the channel to the page that embeds the view, the key
 * guards, and the reports of title and icons, for which the view's element has no events.
 */

import { createEmitter } from "../emitter.ts"
import { cancelBrowserShortcuts, cancelWheelZoom, catchPaletteShortcut } from "../script/key-guard.ts"
import { VIEW_DELIVER_GLOBAL, VIEW_REPORT_GLOBAL, type ViewReport } from "../shell-wire.ts"

export interface ViewChannel {
  send(name: string, ...args: unknown[]): void
  on(name: string, listener: (...args: unknown[]) => void): void
}

const report = (message: ViewReport) => Reflect.get(globalThis, VIEW_REPORT_GLOBAL)(JSON.stringify(message))

function watchHead() {
  const last = new Map<string, string>()
  const reportIfChanged = (message: ViewReport) => {
    const text = JSON.stringify(message)
    if (last.get(message.type) !== text) report(message)
    last.set(message.type, text)
  }
  const look = () => {
    const icons = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')
    reportIfChanged({ type: "title", title: document.title })
    reportIfChanged({ type: "favicons", urls: [...icons].map((icon) => icon.href) })
  }
  look()
  const changes = { subtree: true, childList: true, characterData: true, attributeFilter: ["href"] }
  if (document.head) new MutationObserver(look).observe(document.head, changes)
  // A document that comes back from the history's cache is not loaded again.
  window.addEventListener("pageshow", ({ persisted }) => {
    if (!persisted) return
    last.clear()
    look()
  })
}

export function connectView(): ViewChannel {
  const messages = createEmitter<Record<string, unknown[]>>()
  Reflect.set(globalThis, VIEW_DELIVER_GLOBAL, (name: string, args: unknown[]) => messages.emit(name, ...args))
  catchPaletteShortcut(() => report({ type: "palette-shortcut" }))
  cancelBrowserShortcuts()
  cancelWheelZoom()
  if (window === window.top) document.addEventListener("DOMContentLoaded", watchHead, { once: true })
  return { send: (name, ...args) => report({ type: "message", name, args }), on: messages.on }
}
