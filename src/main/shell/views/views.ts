/** Admits the views that a page asks for, and keeps each page to its own. */

import { randomBytes } from "node:crypto"
import { readFile } from "node:fs/promises"
import { pathToFileURL } from "node:url"
import type { EmbeddedViewOptions } from "../../../bridge/shell-wire.ts"
import { withTimeLimit } from "../../util/time-limit.ts"
import type { ShellPage, ShellViews } from "../contract.ts"
import type { ConnectedPage, Pages, ShellCalls } from "../page/pages.ts"
import { sayFailure } from "../terminal.ts"
import { isBrowserPartition, isBrowserUrl } from "../url-rules.ts"
import type { MainWindow } from "../window.ts"
import { attachView, type View } from "./view.ts"

const CLEAR_LIMIT_MS = 60_000
// Far from the ids of pages, so that one is never taken for the other.
const FIRST_VIEW_ID = 1_000_000

/**
 * One table holds the live views of all pages, each with the id of the page that asked for it.
 * Both the calls from pages and the host's controls go through `find`, so the id of another page's
 * view finds nothing.
 */
export function createViews(window: MainWindow, pages: Pages, annotationScript: string) {
  const views = new Map<number, { view: View; owner: number }>()
  const scriptUrl = pathToFileURL(annotationScript).href
  let nextID = FIRST_VIEW_ID

  const find = (page: ShellPage, id: number) => (views.get(id)?.owner === page.id ? views.get(id)?.view : undefined)

  async function admit(page: ConnectedPage, name: string, options: EmbeddedViewOptions) {
    const refused = new Error("Встроенный браузер не может открыть эту страницу")
    // The page must name exactly the script that the host itself will inject. The script's text is
    // later read from the host's own path, not from this option.
    if (options.pageScript !== scriptUrl || !isBrowserPartition(options.partition) || !isBrowserUrl(options.url))
      throw refused
    const { browser, memory } = await window.whenOpen()
    const { targetInfos } = await browser.send("Target.getTargets", { filter: [{ type: "webview" }] })
    // The page marks its new webview by opening it at a blank address with the name as fragment:
    // for "v1" that is about:blank#v1. The mark is gone after the first load, so the target has to
    // be found before it.
    const target = targetInfos.find(({ url }) => url === `about:blank#${name}`)
    if (!target) throw refused
    const fileSiteSalt = memory.values.fileSiteSalt ?? randomBytes(32).toString("hex")
    // A new salt is remembered before a view uses it, so that later views map a folder to the same
    // site.
    if (!memory.values.fileSiteSalt) await memory.remember({ fileSiteSalt })

    const view = await attachView({
      browser,
      targetId: target.targetId,
      script: await readFile(annotationScript, "utf8"),
      projectDirectory: options.projectDirectory,
      fileSiteSalt,
      onFileSite: ({ siteUrl, folderUrl }) => page.remote.notify("fileSiteAdded", siteUrl, folderUrl),
      onReport(report) {
        // The shortcut concerns the window as a whole and goes to its listeners. Other reports go
        // back to the owning page, under the name that it chose.
        if (report.type === "palette-shortcut") window.emit("palette-shortcut", page)
        else page.remote.notify("viewReported", name, report)
      },
    })
    const id = nextID++
    views.set(id, { view, owner: page.id })
    // Registered after the entry is made, so that a view that ends at once is still removed.
    view.onEnded(() => views.delete(id))
    await view.loadFirst(options.url)
    return id
  }

  // Here a view that is gone or belongs to another page is an error for the caller, whereas
  // `capture` below answers undefined.
  function callsOf(page: ConnectedPage) {
    const own = (id: number) => {
      const view = find(page, id)
      if (!view) throw new Error("Вкладка браузера уже закрыта")
      return view
    }
    return {
      attachView: (name, options) => admit(page, name, options),
      loadInView: (id, url) => own(id).load(url),
      evaluateInView: (id, expression) => own(id).evaluate(expression),
      sendToView: (id, name, args) => own(id).send(name, args),
      openViewDevTools: (id) => own(id).openDevTools(),
    } satisfies Partial<ShellCalls>
  }

  const controls: ShellViews = {
    // A failed capture is printed and then answers undefined, just like an unknown view.
    capture: async (page, id, crop) =>
      find(page, id)
        ?.capture(crop)
        .catch((error) => void sayFailure("Could not capture a view", error)),
    async clearPartition(page, partition) {
      // The other modes have no views, hence nothing stored.
      if (window.mode() !== "app") return
      // A page that is no longer connected cannot be asked, and the call then ends quietly.
      const clearing = pages.connected(page)?.remote.call("clearPartition", partition)
      if (clearing) await withTimeLimit(CLEAR_LIMIT_MS, "Clearing took too long", clearing)
    },
  }

  // The answers are handed over still pending, so that the window can act on the first yes without
  // waiting for a hanging view.
  const askFocus = () => [...views.values()].map(({ view }) => view.hasFocus())

  return { controls, callsOf, scriptUrl, askFocus }
}
