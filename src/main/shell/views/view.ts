/** One admitted view, steered over its DevTools session: its isolated script, its loads and its pictures. */

import { VIEW_DELIVER_GLOBAL, VIEW_REPORT_GLOBAL, type ViewReport } from "../../../bridge/shell-wire.ts"
import { withTimeLimit } from "../../util/time-limit.ts"
import { type DevTools, evaluate, type Session } from "../browser/devtools.ts"
import type { Rectangle } from "../contract.ts"
import { isBrowserUrl } from "../url-rules.ts"
import { FILE_SITE_PATTERN, type FileSite, readSiteFile, siteOf } from "./file-sites.ts"

/**
 * The binding, the injected script and the context lookup below must all use this one name, or
 * reports and deliveries miss the script.
 */
const WORLD = "velto"
// A view under `display: none` never answers.
const CAPTURE_LIMIT_MS = 10_000

export interface ViewNeeds {
  browser: DevTools
  targetId: string
  script: string
  projectDirectory: string | undefined
  /**
   * Keys the hash that names a folder's site. With another salt the same folder gets another
   * origin, and so loses sight of its earlier local storage.
   */
  fileSiteSalt: string
  onReport(report: ViewReport): void
  onFileSite(site: FileSite): void
}

export type View = Awaited<ReturnType<typeof attachView>>

/** Has `script` run first in every document of the target. A frame with another site is a target of its own. */
async function installScript(browser: DevTools, session: Session, script: string, onFrame: (frame: Session) => void) {
  // Listens before auto-attach is switched on below, so that no frame is missed. Each frame starts
  // paused and must be resumed even when its installation fails, or it would hang. The recursion
  // covers frames within frames.
  session.on("Target.attachedToTarget", ({ sessionId }) => {
    const frame = browser.session(sessionId)
    onFrame(frame)
    installScript(browser, frame, script, onFrame)
      .finally(() => frame.send("Runtime.runIfWaitingForDebugger"))
      // The frame has gone.
      .catch(() => {})
  })
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: VIEW_REPORT_GLOBAL, executionContextName: WORLD }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: script, worldName: WORLD }),
    session.send("Target.setAutoAttach", {
      ...{ autoAttach: true, waitForDebuggerOnStart: true, flatten: true },
      filter: [{ type: "iframe" }],
    }),
  ])
}

/**
 * Listeners, script and file serving are all in place before this resolves, so the first real load
 * already finds them. Afterwards the caller steers the view through the returned functions, and
 * news comes back through the callbacks in `needs`.
 */
export async function attachView(needs: ViewNeeds) {
  const { browser, targetId } = needs
  const session = await browser.attach(targetId)
  const sites = new Map<string, FileSite>()
  // A target's top frame has the target's id.
  const isMainFrame = (frameId: unknown) => frameId === targetId
  // The context of the script in the top frame's current document. It is undefined between
  // documents, when `send` refuses to deliver.
  let scriptContext: number | undefined

  // A document brings several contexts: the page's own, and one in this world for each frame. The
  // name and the frame id together pick out the top frame's script.
  session.on("Runtime.executionContextCreated", ({ context }) => {
    if (context.name === WORLD && isMainFrame(context.auxData?.frameId)) scriptContext = context.id
  })
  session.on("Runtime.executionContextsCleared", () => {
    scriptContext = undefined
  })
  // Frames of the same site share this session, so the context id tells the top frame's script
  // from theirs. From any other context just the palette shortcut gets through.
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    const report = name === VIEW_REPORT_GLOBAL ? parseReport(payload) : undefined
    if (report && (executionContextId === scriptContext || report.type === "palette-shortcut")) needs.onReport(report)
  })

  // A paused request waits until it is answered, so a refused or unreadable file must be failed
  // explicitly. The open sites are looked up again for each request, which lets a site added by a
  // later load count at once.
  function serveFiles(asking: Session, findOpenSites: () => Promise<FileSite[]>) {
    asking.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }) => {
      findOpenSites()
        .then((open) => readSiteFile(open, { url: request.url, resourceType, isMainFrame: isMainFrame(frameId) }))
        .then(
          (file) => fulfil(asking, requestId, file),
          () => asking.send("Fetch.failRequest", { requestId, errorReason: "Failed" }),
        )
        // The site has moved on and no longer waits for this file.
        .catch(() => {})
    })
    return asking.send("Fetch.enable", { patterns: [{ urlPattern: FILE_SITE_PATTERN }] })
  }

  // Runs for a frame at any depth that has a session of its own. No script context is tracked for
  // it, so the palette shortcut is the one report passed on.
  function attachFrame(frame: Session) {
    frame.on("Runtime.bindingCalled", ({ name, payload }) => {
      const report = name === VIEW_REPORT_GLOBAL ? parseReport(payload) : undefined
      if (report?.type === "palette-shortcut") needs.onReport(report)
    })
    // Without a local page loaded so far there is no file that the frame could ask for.
    if (sites.size === 0) return
    /** A foreign frame in a local page learns the site's name, and still gets no file. */
    const ownSite = async () => {
      // Asked anew for each request, because the frame may have moved to another address since it
      // was attached.
      const { url } = (await frame.send("Target.getTargetInfo")).targetInfo
      return [...sites.values()].filter(({ siteUrl }) => url.startsWith(siteUrl))
    }
    // The frame may have gone.
    serveFiles(frame, ownSite).catch(() => {})
  }

  await Promise.all([
    installScript(browser, session, needs.script, attachFrame),
    serveFiles(session, async () => [...sites.values()]),
  ])

  function loadable(url: string) {
    if (!isBrowserUrl(url)) throw new Error("Встроенный браузер не открывает такие адреса")
    if (new URL(url).protocol !== "file:") return url
    const mapped = siteOf(url, needs.projectDirectory, needs.fileSiteSalt)
    sites.set(mapped.site.siteUrl, mapped.site)
    needs.onFileSite(mapped.site)
    return mapped.url
  }

  return {
    onEnded: session.onEnded,
    /** Replacing keeps the blank page out of the history. */
    loadFirst: async (url: string) =>
      void (await evaluate(session, `location.replace(${JSON.stringify(loadable(url))})`)),
    load: async (url: string) => void (await session.send("Page.navigate", { url: loadable(url) })),
    evaluate: (expression: string) => evaluate(session, expression),
    hasFocus: async () => (await evaluate(session, "document.hasFocus()", scriptContext)) === true,
    async send(name: string, args: unknown[]) {
      if (scriptContext === undefined) throw new Error("Браузер ещё загружается")
      // JSON doubles as source text here: the name "go" with the arguments 1 and 2 calls the
      // global with "go" and the list [1,2], two parameters in all.
      await evaluate(session, `${VIEW_DELIVER_GLOBAL}(...${JSON.stringify([name, args])})`, scriptContext)
    },
    openDevTools: async () => void (await browser.send("Target.openDevTools", { targetId })),
    capture: (crop?: Rectangle) => withTimeLimit(CAPTURE_LIMIT_MS, "The capture took too long", capture(session, crop)),
  }
}

/** The text comes out of a site's process, which may have been taken over. */
function parseReport(payload: string): ViewReport | undefined {
  try {
    // Broken text and a JSON null both end up as undefined, which the listeners drop.
    return JSON.parse(payload) ?? undefined
  } catch {
    return undefined
  }
}

/**
 * The protocol carries bodies as base64 text, and headers as a list of name and value pairs.
 */
function fulfil(session: Session, requestId: string, { headers, body }: Awaited<ReturnType<typeof readSiteFile>>) {
  const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }))
  return session.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: 200,
    responseHeaders,
    body: body.toString("base64"),
  })
}

/**
 * The crop is relative to the visible part, the clip to the whole page, so the scroll offset is
 * added before zooming. A crop at y 20 with height 50, scrolled by 300 at zoom 2, gives y 640 and
 * height 100.
 */
async function capture(session: Session, crop: Rectangle | undefined): Promise<Uint8Array> {
  const { pageX, pageY, zoom = 1 } = (await session.send("Page.getLayoutMetrics")).cssVisualViewport
  const clip = crop && {
    x: (crop.x + pageX) * zoom,
    y: (crop.y + pageY) * zoom,
    width: crop.width * zoom,
    height: crop.height * zoom,
    scale: 1,
  }
  // Without a crop the clip is left out altogether, and the picture shows the visible part.
  const { data } = await session.send("Page.captureScreenshot", { format: "png", ...(clip && { clip }) })
  return Buffer.from(data, "base64")
}
