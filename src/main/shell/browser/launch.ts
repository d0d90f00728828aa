/** Runs the browser on the app's own profile. It ends with its pipe, so also when the host is killed. */

import { spawn } from "node:child_process"
import type { Readable, Writable } from "node:stream"
import { setTimeout as delay } from "node:timers/promises"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { PAGE_HOST } from "../../../bridge/shell-wire.ts"
import { withTimeLimit } from "../../util/time-limit.ts"
import { connectDevTools, type DevTools } from "./devtools.ts"

export interface BrowserSetup {
  program: string
  profile: string
  /** The page server's. */
  port: number
  /** Closes the browser, whatever it is doing. */
  signal: AbortSignal
}

export interface Browser extends DevTools {
  /** Lets it write its profile, and kills it when that takes too long. Never fails. */
  close(): Promise<void>
}

const CLOSE_LIMIT_MS = 10_000
// How a browser ends that finds its profile held by another, such as that of a host killed a moment ago.
const PROFILE_IN_USE = [0, 21, 24]
const PROFILE_ATTEMPTS = 20

const FEATURES = [
  "IsolatedWebApps",
  "IsolatedWebAppDevMode",
  "ControlledFrame",
  "DesktopPWAsWindowControlsOverlayWithNoToggle",
  // Chromium 150 has it off by default, and a window that asks for no frame would have no buttons at all.
  "UnframedIwa",
].join()

export const runsAsRoot = () => process.getuid?.() === 0

const commonFlags = ({ profile, port }: BrowserSetup) => [
  "--remote-debugging-pipe",
  `--user-data-dir=${profile}`,
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  `--enable-features=${FEATURES}`,
  `--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${port}`,
  "--autoplay-policy=no-user-gesture-required",
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  ...(runsAsRoot() ? ["--no-sandbox"] : []),
]

function spawnBrowser(setup: BrowserSetup, flags: string[], env: Record<string, string>) {
  const child = spawn(setup.program, [...commonFlags(setup), ...flags], {
    env: { ...childEnvironment(), ...env },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // In a group of its own, so that Ctrl+C in the terminal reaches the host alone, which then closes it in order.
    detached: process.platform !== "win32",
  })
  let lastOutput = ""
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    lastOutput = text.trim().split("\n").at(-1) || lastOutput
  })
  const ended = new Promise<{ code: number | null; reason: string }>((resolve) => {
    child.once("error", ({ message }) => resolve({ code: null, reason: message }))
    child.once("exit", (code, signal) =>
      resolve({ code, reason: `it ended with ${code ?? signal} ${lastOutput}`.trim() }),
    )
  })
  const devTools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable)

  async function close() {
    setup.signal.removeEventListener("abort", close)
    // The browser may go before it answers.
    devTools.send("Browser.close").catch(() => {})
    await withTimeLimit(CLOSE_LIMIT_MS, "Closing took too long", ended).catch(() => child.kill("SIGKILL"))
    await ended
  }
  setup.signal.addEventListener("abort", close)
  return { browser: { ...devTools, close }, ended }
}

/** Answers once the browser does. */
export async function launchBrowser(setup: BrowserSetup, flags: string[], env = {}): Promise<Browser> {
  for (let attempt = 1; ; attempt++) {
    setup.signal.throwIfAborted()
    const { browser, ended } = spawnBrowser(setup, flags, env)
    try {
      await browser.send("Browser.getVersion")
      return browser
    } catch {
      await browser.close()
      const { code, reason } = await ended
      if (code === null || !PROFILE_IN_USE.includes(code) || attempt === PROFILE_ATTEMPTS) {
        throw new Error(`the browser did not start: ${reason}`)
      }
      await delay(250)
    }
  }
}
