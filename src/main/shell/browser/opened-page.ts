/** What both kinds of window have in common once the browser shows the page. */

import type { Session } from "./devtools.ts"
import type { Browser } from "./launch.ts"

export interface OpenedPage {
  browser: Browser
  targetId: string
  session: Session
}

/** Every permission that is not listed is thereby refused. */
export const grantPermissions = (browser: Browser, origin: string) =>
  browser.send("Browser.grantPermissions", {
    origin,
    permissions: ["windowManagement", "notifications", "audioCapture", "clipboardReadWrite", "clipboardSanitizedWrite"],
  })
