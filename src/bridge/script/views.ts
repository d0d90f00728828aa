/**
 * The page's side of the embedded views. The element tells of loads and keeps the history; whatever needs a script
 * inside the site goes through the host.
 */

import { createEmitter, type Emitter } from "../emitter.ts"
import type { EmbeddedView, EmbeddedViewEvents } from "../shell-messages.ts"
import type { EmbeddedViewOptions, ViewReport } from "../shell-wire.ts"
import { type Frame, mountFrame, onFrame } from "./frame.ts"
import type { Host } from "./socket.ts"

/**
 * Marks a view that the host did not admit. It must differ from -3, which stands for an aborted
 * load.
 */
const REFUSED = -20

/**
 * `host` is a function because the views are created before the connection, whose handlers need
 * them. It may be called only once `connect` has returned.
 */
export function createViews(host: () => Host) {
  // Keyed by the view's random name, from `create` until `dispose`; a report for an unknown name
  // is dropped.
  const reportListeners = new Map<string, (report: ViewReport) => void>()
  const fileSites = new Map<string, string>()

  /** Local files are served under stand-in addresses, which the page never gets to see. */
  function withFileUrls(text: string) {
    // The replacement is a function because a plain string would have `$&` and the like in a
    // folder's name expanded.
    for (const [siteUrl, folderUrl] of fileSites) text = text.replaceAll(siteUrl, () => folderUrl)
    return text
  }

  function create(container: HTMLElement, options: EmbeddedViewOptions): EmbeddedView {
    const name = crypto.randomUUID()
    const events = createEmitter<EmbeddedViewEvents>()
    const { frame, blank } = mountFrame(container, options.partition, name)
    let url = options.url
    let title = ""
    let searched = ""

    // `url()` follows commits of the main frame only; one in an inner frame leaves it alone.
    events.on("navigated", (event) => {
      if (event.isMainFrame) url = event.url
    })
    reportListeners.set(name, (report) => {
      if (report.type === "message") events.emit("message", report.name, ...report.args)
      if (report.type === "favicons") events.emit("favicon-updated", report.urls)
      if (report.type !== "title") return
      // Stored before the event goes out, so a listener that calls `title()` gets the new one.
      title = report.title
      events.emit("title-updated", title)
    })

    // Relaying starts after the blank page has stopped loading, which keeps that page out of the
    // events, and before the host is asked, so that the site's first load is not missed.
    const attached = blank.then(() => {
      relayLoads(frame, events, withFileUrls)
      return host().call("attachView", name, options)
    })
    // This handles a separate branch: `attached` itself stays rejected, and so does every later
    // call that waits for it.
    attached.catch(({ message }: Error) => {
      events.emit("load-failed", { url, isMainFrame: true, code: REFUSED, description: message })
    })
    // Callers may use the view right after `create`: the action waits for the host's id, and does
    // not run if the view was refused.
    const whenAttached = <Value>(action: (id: number) => Promise<Value>) => attached.then(action)
    const evaluate = (expression: string) => whenAttached((id) => host().call("evaluateInView", id, expression))

    return {
      contentsID: () => attached,
      url: () => url,
      title: () => title,
      load: (address) => whenAttached((id) => host().call("loadInView", id, address)),
      back: () => whenAttached(async () => void (await frame.back())),
      forward: () => whenAttached(async () => void (await frame.forward())),
      navigationState: () =>
        whenAttached(async () => ({
          canGoBack: await frame.canGoBack(),
          canGoForward: await frame.canGoForward(),
          zoomFactor: await frame.getZoom(),
        })),
      // Not through the host: the DevTools command for it reloads the whole window, whichever view it is sent to.
      reload: ({ ignoreCache = false } = {}) =>
        whenAttached(async () => {
          // Must finish before the reload, which could otherwise still be served from the cache.
          if (ignoreCache) await frame.clearData({ since: 0 }, { cache: true })
          frame.reload()
        }),
      setZoom: (factor) => whenAttached(() => frame.setZoom(factor)),
      async find(text) {
        // A changed text first drops the selection, so the search begins at the top; the same text
        // keeps it and moves on from the last match. The comma makes the whole expression answer
        // what `window.find` does.
        const restart = text === searched ? "" : "getSelection().removeAllRanges(), "
        searched = text
        return (await evaluate(`${restart}window.find(${JSON.stringify(text)}, false, false, true)`)) === true
      },
      async stopFinding() {
        // Forgotten, so that the same text searched again counts as new.
        searched = ""
        await evaluate("getSelection().removeAllRanges()")
      },
      evaluate,
      send: (message, ...args) => whenAttached((id) => host().call("sendToView", id, message, args)),
      openDevTools: () => whenAttached((id) => host().call("openViewDevTools", id)),
      on: events.on,
      dispose() {
        reportListeners.delete(name)
        frame.remove()
      },
    }
  }

  return {
    create,
    // Replacing in the JSON text reaches addresses at any depth, also within a message's
    // arguments.
    viewReported: (name: string, report: ViewReport) =>
      reportListeners.get(name)?.(JSON.parse(withFileUrls(JSON.stringify(report)))),
    fileSiteAdded: (siteUrl: string, folderUrl: string) => void fileSites.set(siteUrl, folderUrl),
  }
}

/**
 * An ordinary load gives loading-started, navigation-started, navigated, document-ready and
 * loading-stopped. The three flags exist because the element's own events do not tell a load from
 * a change within the document, or a site from an error page.
 */
function relayLoads(frame: Frame, events: Emitter<EmbeddedViewEvents>, shown: (url: string) => string) {
  let loading = false
  // A commit that no start announced is a change of address within the document.
  let started = false
  // The browser's error page commits and loads like a document, which would look like a success.
  let failed = false

  onFrame(frame, "loadstart", ({ url, isTopLevel }) => {
    if (isTopLevel) [started, failed] = [true, false]
    // Inner frames start loads too, so this is sent once until the next `loadstop`.
    if (!loading) events.emit("loading-started")
    loading = true
    events.emit("navigation-started", { url: shown(url), isMainFrame: isTopLevel, isInPlace: false })
  })
  onFrame(frame, "loadcommit", ({ url, isTopLevel }) => {
    // Without this the error page would be reported as navigated.
    if (isTopLevel && failed) return
    const event = { url: shown(url), isMainFrame: isTopLevel }
    if (isTopLevel && !started) events.emit("navigation-started", { ...event, isInPlace: true })
    if (isTopLevel) started = false
    events.emit("navigated", event)
  })
  onFrame(frame, "loadabort", (event) => {
    // Uncancelled, the element also writes the failure to the console.
    event.preventDefault()
    const { url, isTopLevel, code, reason } = event
    // An aborted load brings no error page, so the commits that follow still count.
    if (isTopLevel && code !== -3) failed = true
    events.emit("load-failed", { url: shown(url), isMainFrame: isTopLevel, code, description: reason })
  })
  onFrame(frame, "contentload", () => {
    if (!failed) events.emit("document-ready")
  })
  onFrame(frame, "loadstop", () => {
    loading = false
    events.emit("loading-stopped")
  })
}
