/** `plain` mode: the page in a browser window that has a title bar and nothing else. It also shows Vite's page. */

import { setTimeout as delay } from "node:timers/promises"
import { PAGE_HOST } from "../../../bridge/shell-wire.ts"
import type { Session } from "./devtools.ts"
import { type Browser, type BrowserSetup, launchBrowser } from "./launch.ts"
import { grantPermissions, type OpenedPage } from "./opened-page.ts"

export const PLAIN_ORIGIN = `http://${PAGE_HOST}`

const LOAD_ATTEMPTS = 20
const LOAD_PAUSE_MS = 250

export interface PlainOptions {
  url: string
  /** The bridge script, for a page whose server does not deliver it. */
  injectedScript?: string | undefined
}

export async function openPlain(setup: BrowserSetup, { url, injectedScript }: PlainOptions): Promise<OpenedPage> {
  // The address holds a ticket, so it goes over the pipe. Without `--test-type` an info bar shows.
  const browser = await launchBrowser(setup, ["--app=data:text/html,", "--test-type"])
  try {
    const targetId = await firstPage(browser)
    const session = await browser.attach(targetId)
    await grantPermissions(browser, new URL(url).origin)
    await session.send("Page.enable")
    if (injectedScript) await session.send("Page.addScriptToEvaluateOnNewDocument", { source: injectedScript })
    await loadWithRetries(session, url)
    return { browser, targetId, session }
  } catch (error) {
    await browser.close()
    throw error
  }
}

function firstPage(browser: Browser) {
  return new Promise<string>((resolve, reject) => {
    browser.on("Target.targetCreated", ({ targetInfo }) => {
      if (targetInfo.type === "page") resolve(targetInfo.targetId)
    })
    browser.onEnded(() => reject(new Error("the browser ended before it had a window")))
    browser.send("Target.setDiscoverTargets", { discover: true }).catch(reject)
  })
}

/** A development server may still be starting. After the last attempt the window keeps its failed load. */
async function loadWithRetries(session: Session, url: string) {
  for (let attempt = 1; ; attempt++) {
    const { errorText } = await session.send("Page.navigate", { url })
    if (!errorText || attempt === LOAD_ATTEMPTS) return
    await delay(LOAD_PAUSE_MS)
  }
}
