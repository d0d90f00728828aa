// Times a start of the app by the page's own clock: the page tells the moment by opening an address that holds it.
import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Machine } from "../testing/host.ts"

/** For a script of the page. */
export const REPORT_TIME = `open("https://time.test/" + Date.now())`

/** Reports when the composer takes keys. */
export const REPORT_COMPOSER = `new MutationObserver((_, observer) => {
  if (!document.querySelector("[data-chat-composer] textarea:enabled")) return
  observer.disconnect()
  setTimeout(() => ${REPORT_TIME})
}).observe(document, { subtree: true, childList: true, attributes: true })`

/** An empty page whose only script is `script`. */
export function pageWith(script: string) {
  const root = mkdtempSync(join(tmpdir(), "page-"))
  writeFileSync(join(root, "index.html"), `<!doctype html><script src="/page.js"></script>`)
  writeFileSync(join(root, "page.js"), script)
  return root
}

/** From the process's start to the moment that the page reports. */
export async function startWithHost(machine: Machine, env: Record<string, string>) {
  const before = machine.desktop.calls("xdg-open").length
  const started = Date.now()
  const host = machine.startHost(env)
  await host.printed(/is open/)
  while (machine.desktop.calls("xdg-open").length === before) await new Promise((resolve) => setTimeout(resolve, 20))
  await host.stop()
  return Number(machine.desktop.calls("xdg-open").at(-1)?.[0]?.split("/").at(-1)) - started
}
