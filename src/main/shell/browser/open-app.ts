/** `app` mode: the page as an isolated web app, installed once into the app's own browser profile. */

import { existsSync, mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Memory } from "../memory.ts"
import { say } from "../terminal.ts"
import type { Session } from "./devtools.ts"
import { APP_ORIGIN, install, installAfresh, isInstalled, manifestId } from "./install-app.ts"
import { type BrowserSetup, launchBrowser } from "./launch.ts"
import { grantPermissions, type OpenedPage } from "./opened-page.ts"

export interface AppOptions {
  url: string
  manifest: string
  unframed: boolean
  memory: Memory
}

/** GTK settings under which the browser lays no buttons of its own over the page. */
function withoutWindowButtons(profile: string) {
  const folder = join(profile, "desktop-settings")
  mkdirSync(join(folder, "gtk-3.0"), { recursive: true })
  writeFileSync(join(folder, "gtk-3.0", "settings.ini"), "[Settings]\ngtk-decoration-layout=:\n")
  return { XDG_CONFIG_DIRS: `${folder}:${process.env.XDG_CONFIG_DIRS || "/etc/xdg"}` }
}

export async function openApp(
  setup: BrowserSetup,
  { url, manifest, unframed, memory }: AppOptions,
): Promise<OpenedPage> {
  if (memory.values.installedManifest !== manifest || !existsSync(setup.profile)) {
    say("Setting up the window…")
    // Until it has succeeded, no manifest counts as installed: not even the old one.
    if (memory.values.installedManifest) await memory.remember({ installedManifest: "unfinished" })
    await installAfresh(setup)
    await memory.remember({ installedManifest: manifest })
  }
  const env = unframed ? withoutWindowButtons(setup.profile) : {}
  const browser = await launchBrowser(setup, ["--no-startup-window"], env)
  try {
    // The browser's own menu lets the user uninstall it.
    if (!(await isInstalled(browser))) await install(browser)
    await grantPermissions(browser, APP_ORIGIN)
    // The answer names the tab; the page is a target inside it.
    const tab = await browser.attach((await browser.send("PWA.launch", { manifestId, url })).targetId)
    const { sessionId, targetId } = await childOf(tab)
    return { browser, targetId, session: browser.session(sessionId) }
  } catch (error) {
    await browser.close()
    throw error
  }
}

function childOf(tab: Session) {
  return new Promise<{ sessionId: string; targetId: string }>((resolve, reject) => {
    tab.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
      resolve({ sessionId, targetId: targetInfo.targetId }),
    )
    tab.onEnded(() => reject(new Error("the window closed while it opened")))
    tab.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }).catch(reject)
  })
}
