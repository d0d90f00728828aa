/** Installs the page as an isolated web app into the app's own browser profile, or renews it for a changed manifest. */

import { existsSync } from "node:fs"
import { mkdtemp, rename, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { PAGE_HOST } from "../../../bridge/shell-wire.ts"
import { type Browser, type BrowserSetup, launchBrowser } from "./launch.ts"

/** Constant, so that the page's storage survives although the page server's port changes. */
export const APP_ORIGIN = "isolated-app://aerugqztij5biqquuk3mfwpsaibuegaqcitgfchwuosuofdjabzqaaac"
export const manifestId = `${APP_ORIGIN}/`

const REMOVAL = { recursive: true, force: true, maxRetries: 5 }

export const isInstalled = (browser: Browser) =>
  browser.send("PWA.getOsAppState", { manifestId }).then(
    () => true,
    () => false,
  )

export const install = (browser: Browser) =>
  browser.send("PWA.install", { manifestId, installUrlOrBundleUrl: `http://${PAGE_HOST}/` })

/**
 * The browser reads a manifest only when it installs, and refuses to install twice. So its records are started anew,
 * while the storage of the page and its views waits beside the profile; after an interrupted run it is found there.
 */
export async function installAfresh(setup: BrowserSetup) {
  const records = join(setup.profile, "Default")
  const storage = join(records, "Storage")
  const kept = `${setup.profile}-storage`
  if (existsSync(storage) && !existsSync(kept)) await rename(storage, kept)
  await rm(records, REMOVAL)
  await installUnseen(setup)
  if (!existsSync(kept)) return
  await rm(storage, REMOVAL)
  await rename(kept, storage)
}

/** Installing writes a launcher that would start the browser without the host. On Linux it lands in a scratch home. */
async function installUnseen(setup: BrowserSetup) {
  const home = await mkdtemp(join(tmpdir(), "zodez-idez-"))
  try {
    const env = process.platform === "linux" ? { HOME: home, XDG_DATA_HOME: home, XDG_CONFIG_HOME: home } : {}
    // This run stores no cookie, and must not ask to unlock a key store.
    const browser = await launchBrowser(setup, ["--headless", "--no-startup-window", "--password-store=basic"], env)
    await install(browser).finally(browser.close)
  } finally {
    await rm(home, REMOVAL)
  }
}
