/** The main window in the best mode that works here: an installed app, a plain browser window, or any browser's tab. */

import { readFile } from "node:fs/promises"
import { createEmitter } from "../../bridge/emitter.ts"
import { SOCKET_HOST_GLOBAL } from "../../bridge/shell-wire.ts"
import { withTimeLimit } from "../util/time-limit.ts"
import { type BrowserWindow, takeOverWindow } from "./browser/browser-window.ts"
import { findBrowser } from "./browser/find-browser.ts"
import { APP_ORIGIN } from "./browser/install-app.ts"
import { type BrowserSetup, runsAsRoot } from "./browser/launch.ts"
import { openApp } from "./browser/open-app.ts"
import { openPlain, PLAIN_ORIGIN } from "./browser/open-plain.ts"
import type { OpenedPage } from "./browser/opened-page.ts"
import type { ShellMode, ShellWindow, WindowEvents } from "./contract.ts"
import { loadMemory, type Memory } from "./memory.ts"
import { canBeUnframed, manifestText, WINDOW_TITLE } from "./page/manifest.ts"
import { type PageServer, type PageServerOptions, startPageServer } from "./page/page-server.ts"
import { reasonOf, say } from "./terminal.ts"
import { developmentRendererUrl, isTrustedRendererUrl } from "./url-rules.ts"

const OPEN_LIMIT_MS = 60_000
const FOCUS_LIMIT_MS = 1000

export interface WindowNeeds {
  userData: string
  profile: string
  pageRoot: string
  bridgeScript: string
  onSocket: PageServerOptions["onSocket"]
  /** The answer of each page and view. */
  askFocus(): Promise<boolean>[]
}

export type MainWindow = ReturnType<typeof createMainWindow>

/**
 * Opening walks down the modes, from app to plain to tab, and stops at the first that works.
 * `mode` and `origin` change together on the way, and are read at the time of each use, so the one
 * page server serves whichever mode is current.
 */
export function createMainWindow(needs: WindowNeeds) {
  const events = createEmitter<WindowEvents>()
  // Aborted once, by `shutDown`. It ends a running attempt, rules out further fallbacks and
  // silences the window's events.
  const ending = new AbortController()
  // Settled by the first admitted socket, which shows that the page really runs.
  const firstPage = Promise.withResolvers<void>()
  const unframed = canBeUnframed(process.platform, process.env)
  const manifest = manifestText(unframed)
  let mode: ShellMode = "app"
  let origin = APP_ORIGIN
  let isOpen = false
  let opening: Promise<void> | undefined
  let running: { server: PageServer; memory: Memory } | undefined
  let browserWindow: BrowserWindow | undefined

  events.on("closed", () => {
    isOpen = false
  })
  // Built on demand, because the origin differs from mode to mode.
  const pageUrl = (server: PageServer) => server.ticketed(`${origin}/index.html`)

  /** Answers why it failed, or nothing when the window is up. */
  async function attempt(setup: Omit<BrowserSetup, "signal">, open: (setup: BrowserSetup) => Promise<OpenedPage>) {
    const timeLimit = new AbortController()
    const timer = setTimeout(() => timeLimit.abort(), OPEN_LIMIT_MS)
    // Either signal ends the attempt. The two stay apart so that the catch below can tell a
    // timeout from other failures.
    const signal = AbortSignal.any([ending.signal, timeLimit.signal])
    let page: OpenedPage | undefined
    try {
      page = await open({ ...setup, signal })
      // Subscribed before the takeover, so that a session that ends during it is not missed.
      const ended = new Promise<void>(page.session.onEnded)
      browserWindow = await takeOverWindow(page, (...event) => {
        // A browser that we close ourselves is no news.
        if (!signal.aborted) events.emit(...event)
      })
      // A browser that has dropped such apps still opens their window, and leaves it empty.
      if (mode === "app") await Promise.race([firstPage.promise, ended])
      // The wait above also ends when the session does, and an abort may be what ended it. This
      // check turns that case into a failure.
      signal.throwIfAborted()
      return undefined
    } catch (error) {
      // Cleared before the browser closes, so that the window controls do nothing in the meantime.
      browserWindow = undefined
      await page?.browser.close()
      return timeLimit.signal.aborted ? `it took more than ${OPEN_LIMIT_MS / 1000} s` : reasonOf(error)
    } finally {
      // Once the window is up, the time limit must no longer abort its signal, or the window's
      // events would fall silent after 60 s.
      clearTimeout(timer)
    }
  }

  // Resolves to the reason why no window opened, or to undefined when one did. With a development
  // address the app mode is skipped and the plain window is tried straight away.
  async function openInBrowser(server: PageServer, memory: Memory): Promise<string | undefined> {
    const found = findBrowser(process.platform, process.env)
    if ("missing" in found) return found.missing
    if (runsAsRoot()) say("Running as root: the browser's sandbox is off")
    const setup = { program: found.program, profile: needs.profile, port: server.port }
    const development = developmentRendererUrl()
    if (!development) {
      const failure = await attempt(setup, (it) => openApp(it, { url: pageUrl(server), manifest, unframed, memory }))
      // A shutdown during the attempt also stops here, or a second browser would be started for
      // it.
      if (!failure || ending.signal.aborted) return failure
      say(`Opening a plain window, without the in-app browser: ${failure}`)
    }
    // Set before the attempt: the page's address is built from this origin, and the server checks
    // the connecting page against it. The mode also tells `attempt` not to wait for the first
    // page.
    mode = "plain"
    origin = PLAIN_ORIGIN
    if (!development) return attempt(setup, (it) => openPlain(it, { url: pageUrl(server) }))
    // The development address comes from a different server, so the page is told where the socket
    // listens and gets the bridge script by injection.
    const injectedScript = `${SOCKET_HOST_GLOBAL} = "127.0.0.1:${server.port}";${await readFile(needs.bridgeScript, "utf8")}`
    return attempt(setup, (it) => openPlain(it, { url: server.ticketed(development), injectedScript }))
  }

  // The server comes first, since the browser setup needs its port and the page its address.
  async function open(ready: Promise<unknown>) {
    const memory = loadMemory(needs.userData)
    const server = await startPageServer({
      files: { root: needs.pageRoot, bridgeScript: needs.bridgeScript, manifest },
      preferredPort: memory.values.tabPort,
      ready,
      // Evaluated per check rather than once, so a fallback to another mode changes which origin
      // is accepted.
      isTrusted: (value) => isTrustedRendererUrl(value, origin),
      onSocket(admitted) {
        // Later sockets change nothing here, as a promise settles once.
        firstPage.resolve()
        needs.onSocket(admitted)
      },
    })
    running = { server, memory }
    const failure = await openInBrowser(server, memory)
    // A shutdown is no reason to offer a tab.
    if (ending.signal.aborted) return
    if (failure) {
      // The server keeps running, and any browser can now reach it by its address.
      mode = "tab"
      origin = `http://127.0.0.1:${server.port}`
      // The port is part of the origin to which a browser ties a page's storage. The first port is
      // kept as the preferred one, so that later runs can find that storage again.
      if (memory.values.tabPort === undefined) await memory.remember({ tabPort: server.port })
      say(`No window of its own, so no window buttons, pickers or in-app browser: ${failure}`)
    }
    if (mode !== "app" && memory.values.installedManifest && !developmentRendererUrl()) {
      say("Pins and theme are kept by the app's own window, and will be missing for this run")
    }
    isOpen = true
    // In tab mode the invitation stands in for the plain message. It depends on `mode` and
    // `running`, both settled by now.
    say(tabInvitation() ?? `${WINDOW_TITLE} is open`)
    if (developmentRendererUrl() && process.env.RADAD_OPEN_DEVTOOLS === "1") await browserWindow?.toggleDevTools()
  }

  /** In `tab` mode: a line with a new address. */
  const tabInvitation = () =>
    mode === "tab" && running ? `Open this address in a browser (it works once): ${pageUrl(running.server)}` : undefined

  // A no is turned into a rejection, which `Promise.any` skips. With the answers no, pending, yes
  // it gives true without waiting for the second. With nothing but noes, or no answers at all, it
  // rejects, and `isFocused` makes that false.
  async function hasFocus() {
    if (await browserWindow?.isMinimized()) return false
    // The first yes decides, so that a site that hangs in a view delays nothing.
    return Promise.any(needs.askFocus().map(async (answer) => (await answer) || Promise.reject()))
  }

  const controls: ShellWindow = {
    get isOpen() {
      return isOpen
    },
    // Repeated calls share the first opening, including its failure, and their own `ready` is
    // ignored.
    open: (ready) => (opening ??= open(ready)),
    minimize: async () => browserWindow?.minimize(),
    toggleMaximize: async () => browserWindow?.toggleMaximize(),
    focus: async () => browserWindow?.focus(),
    close: async () => browserWindow?.close(),
    // A page that hangs, an error and a plain no all count as not focused.
    isFocused: () => withTimeLimit(FOCUS_LIMIT_MS, "The page took too long", hasFocus()).catch(() => false),
    on: events.on,
  }

  return {
    controls,
    emit: events.emit,
    mode: () => mode,
    origin: () => origin,
    tabInvitation,
    toggleDevTools: async () => browserWindow?.toggleDevTools(),
    /** What views need. A page may ask for one before the window is wholly taken over. */
    async whenOpen() {
      // Waits for a running opening, because the mode and the browser window are not final before
      // that. If nothing was ever opened, the check below throws.
      await opening
      if (mode !== "app" || !browserWindow || !running) throw new Error("Встроенный браузер недоступен в этом режиме")
      return { browser: browserWindow.browser, memory: running.memory }
    },
    // The order matters: the abort makes a running attempt give up, the wait lets `browserWindow`
    // and `running` reach their last values, and then the browser closes before the server it
    // talks to.
    async shutDown() {
      ending.abort()
      // A failed opening has been reported to the one who asked for it.
      await opening?.catch(() => {})
      await browserWindow?.browser.close()
      running?.server.close()
    },
  }
}
