/** Steers the browser window that shows the page, and watches it for failed loads, crashes, hangs and its end. */

import { setTimeout as delay } from "node:timers/promises"
import type { Protocol } from "devtools-protocol"
import type { Emitter } from "../../../bridge/emitter.ts"
import type { WindowEvents } from "../contract.ts"
import { initialBounds } from "./initial-bounds.ts"
import type { OpenedPage } from "./opened-page.ts"

const RESTORE_MS = 500
const PING_INTERVAL_MS = 5000
// Counted in intervals, not in time, so that a machine waking from sleep is not taken for a hang.
const UNANSWERED_INTERVALS = 6
// The browser tells the reason of a failed load only to a client that takes all its network traffic as events.
const GENERIC_FAILURE = -2

type Emit = Emitter<WindowEvents>["emit"]
export type BrowserWindow = Awaited<ReturnType<typeof takeOverWindow>>

export async function takeOverWindow(page: OpenedPage, emit: Emit) {
  const { browser, session, targetId } = page
  const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId })
  const setBounds = (bounds: Protocol.Browser.Bounds) => browser.send("Browser.setWindowBounds", { windowId, bounds })
  const bounds = async () => (await browser.send("Browser.getWindowBounds", { windowId })).bounds
  const state = async () => (await bounds()).windowState
  const isMinimized = async () => (await state()) === "minimized"

  // A window that the browser has restored as maximised refuses a size, and may stay as the user left it.
  const opened = await bounds()
  if (opened.windowState === "normal") await setBounds(initialBounds(await screensOf(page), opened))
  await Promise.all([closeStrayWindows(page), watchLoads(page, emit)])
  watchProcess(page, emit)
  session.onEnded(() => emit("closed"))

  return {
    browser,
    isMinimized,
    minimize: () => setBounds({ windowState: "minimized" }),
    toggleMaximize: async () => setBounds({ windowState: (await state()) === "normal" ? "maximized" : "normal" }),
    async focus() {
      await session.send("Page.bringToFront")
      // The window manager usually restores it within a moment, maximised if it was. Asking for "normal" loses that.
      if (await isMinimized()) await delay(RESTORE_MS)
      if (await isMinimized()) await setBounds({ windowState: "normal" })
    },
    close: async () => void (await browser.send("Target.closeTarget", { targetId })),
    async toggleDevTools() {
      const open = await browser.send("Target.getDevToolsTarget", { targetId })
      if (open.targetId) await browser.send("Target.closeTarget", { targetId: open.targetId })
      else await browser.send("Target.openDevTools", { targetId })
    },
  }
}

/** None where the browser is too old to tell. */
const screensOf = ({ session }: OpenedPage) =>
  session.send("Emulation.getScreenInfos").then(
    ({ screenInfos }) => screenInfos,
    () => [],
  )

/** A key or a dropped file that got past the guards opens an ordinary browser window on our profile. */
function closeStrayWindows({ browser, targetId: own }: OpenedPage) {
  const closeIfStray = ({ targetInfo: { type, targetId, url } }: Protocol.Target.TargetCreatedEvent) => {
    // A target without an address yet may still become the developer tools.
    if (type !== "page" || targetId === own || url === "" || url.startsWith("devtools:")) return
    // The target may have closed by itself.
    browser.send("Target.closeTarget", { targetId }).catch(() => {})
  }
  browser.on("Target.targetCreated", closeIfStray)
  browser.on("Target.targetInfoChanged", closeIfStray)
  return browser.send("Target.setDiscoverTargets", { discover: true })
}

async function watchLoads({ session }: OpenedPage, emit: Emit) {
  const report = ({ unreachableUrl, parentId }: Protocol.Page.Frame) => {
    if (!unreachableUrl) return
    const description = `страница ${unreachableUrl.split("#")[0]} недоступна`
    emit("load-failed", { code: GENERIC_FAILURE, description, isMainFrame: parentId === undefined })
  }
  await session.send("Page.enable")
  report((await session.send("Page.getFrameTree")).frameTree.frame)
  session.on("Page.frameNavigated", ({ frame }) => report(frame))
}

function watchProcess({ browser, session, targetId }: OpenedPage, emit: Emit) {
  let unanswered = 0
  // The browser's own question stops the page until the user answers, however long that takes.
  let isAsking = false
  session.on("Page.javascriptDialogOpening", () => {
    isAsking = true
  })
  session.on("Page.javascriptDialogClosed", () => {
    isAsking = false
  })
  const answered = () => {
    if (unanswered > UNANSWERED_INTERVALS) emit("responsive")
    unanswered = 0
  }
  const pings = setInterval(() => {
    if (isAsking) return
    // A refusal is an answer too.
    if (unanswered === 0) session.send("Runtime.evaluate", { expression: "0" }).then(answered, answered)
    if (unanswered++ === UNANSWERED_INTERVALS) emit("unresponsive")
  }, PING_INTERVAL_MS)
  session.onEnded(() => clearInterval(pings))

  browser.on("Target.targetCrashed", (crash) => {
    if (crash.targetId !== targetId) return
    clearInterval(pings)
    emit("gone", { reason: crash.status, exitCode: crash.errorCode })
  })
}
