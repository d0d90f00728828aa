/**
 * The whole real app for a test or a script: host, shell and a headless window, in a home of its own. Without an
 * installed browser it runs in `tab` mode; tests that need the window skip themselves by `hasAppWindow`.
 */

import { join } from "node:path"
import type { Browser, Page } from "playwright-core"
import type { DesktopBridge } from "../../bridge/channels.ts"
import type {} from "../../bridge/shell-messages.ts"
import { browserForTests, createMachine, type Environment, type Host, type Machine } from "./host.ts"
import { joinBrowser } from "./join-browser.ts"
import { openTab } from "./tab.ts"

declare global {
  /** In the page, for functions given to `page.evaluate`. */
  var veltoDesktop: DesktopBridge
}

export const hasAppWindow = browserForTests.installed
export const NO_APP_WINDOW = "the app's window needs an installed Chromium"

export interface AppOptions {
  /** Where it runs, when not from the checkout's builds in a new home. */
  machine?: Machine
  /** Added to the host's environment; `undefined` removes a variable. */
  env?: Environment
  /** For a test that is itself the bridge's client: the app's own page would end the event streams that they share. */
  blankPage?: boolean
  /** False for benches: while Playwright watches, the browser copies every frame of the bridge to it. */
  watchNetwork?: boolean
  /** The page's size. Without it the page fills the window as the app opens it, less its border. */
  size?: { width: number; height: number }
  colorScheme?: "light" | "dark"
  /** Runs before the first start, to put files into the home. */
  prepare?(folders: { home: string; userData: string }): unknown
}

export type App = Awaited<ReturnType<typeof startApp>>

interface Run {
  host: Host
  browser: Browser
  page: Page
  pageAt(url: RegExp): Promise<Page>
}

export async function startApp(options: AppOptions = {}) {
  const machine = options.machine ?? (await createMachine(options))
  const { home, userData, desktop } = machine
  const pageErrors: Error[] = []
  await options.prepare?.({ home, userData })

  async function start(env: Environment): Promise<Run> {
    const host = machine.startHost({ ...options.env, ...env })
    try {
      const [, tabAddress] = await host.printed(/Zodez Idez is open|works once\): (\S+)\n/)
      const opened = tabAddress ? await openTab(tabAddress, desktop) : await joinWindow(userData, options)
      await preparePage(opened.page, options, pageErrors)
      return { host, ...opened }
    } catch (error) {
      await host.stop()
      throw new Error(`The app did not start:\n${host.output()}`, { cause: error })
    }
  }

  async function stop() {
    await run.host.stop()
    await run.browser.close()
  }

  let run = await start({})

  return {
    home,
    userData,
    machine,
    /** Another one after `restart`. */
    get page() {
      return run.page
    },
    get host() {
      return run.host
    },
    /** What the page has thrown without catching it. */
    pageErrors,
    /** The site inside an embedded view. */
    view: (url: RegExp) => run.pageAt(url),
    /** What the next system dialog answers: a directory, a file or a place to save. Unanswered, it is cancelled. */
    answerPicker: desktop.answerDialog,
    /** The arguments of every system dialog so far. */
    dialogs: () => desktop.calls("zenity"),
    /** What was handed to the system browser. It arrives a moment later: poll for it. */
    openedUrls: () => desktop.calls("xdg-open").flat(),
    /** The `file:` addresses shown in the file manager. */
    revealed: () => desktop.calls("dbus-send").map((args) => args.at(-2)?.replace("array:string:", "")),
    /** Since the page last loaded. */
    notifications: () => run.page.evaluate(() => shownNotifications.map(({ title, body }) => ({ title, body }))),
    clickNotification: (index = -1) =>
      run.page.evaluate((at) => void shownNotifications.at(at)?.dispatchEvent(new Event("click")), index),
    /** Makes the page believe that the user is elsewhere, or back. */
    setFocused: (focused: boolean) =>
      run.page.evaluate((value) => void Reflect.set(document, "hasFocus", () => value), focused),
    /** Quits and starts again with the same home. */
    async restart(env: Environment = {}) {
      await stop()
      run = await start(env)
    },
    async close() {
      await stop()
      machine.remove()
    },
  }
}

export async function joinWindow(userData: string, options: AppOptions) {
  const { browser, pageAt } = await joinBrowser(join(userData, "session"), options)
  return { browser, pageAt, page: await pageAt(/^(isolated-app|http):/) }
}

declare const shownNotifications: Notification[]

/** Runs in the page. A headless browser shows no notification, and would end each with an error at once. */
function catchNotifications() {
  const shown: object[] = []
  class CaughtNotification extends EventTarget {
    static permission = "granted"
    constructor(title: string, options: NotificationOptions) {
      super()
      shown.push(Object.assign(this, { title }, options))
    }
    close() {}
  }
  Object.assign(window, { Notification: CaughtNotification, shownNotifications: shown })
}

async function preparePage(page: Page, { size, colorScheme }: AppOptions, errors: Error[]) {
  page.on("pageerror", (error) => errors.push(error))
  page.setDefaultTimeout(60_000)
  await page.waitForLoadState("domcontentloaded")
  await page.evaluate(() => window.veltoShell!.info())
  await page.addInitScript(catchNotifications)
  await page.evaluate(catchNotifications)
  if (size) await page.setViewportSize(size)
  if (colorScheme) await page.emulateMedia({ colorScheme })
}
