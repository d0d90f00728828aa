/** Puts the shell together from Node, the user's browser and the desktop's programs. Only start-up imports this. */

import { spawn } from "node:child_process"
import type { ShellInfo } from "../../bridge/shell-wire.ts"
import { nodeChildren } from "./child.ts"
import type { Shell, ShellApp } from "./contract.ts"
import { lockAddress, takeInstanceLock } from "./instance-lock.ts"
import { createPages, type Pages } from "./page/pages.ts"
import { fetchPicture } from "./page/picture.ts"
import { createQuit } from "./quit.ts"
import { createSecrets, systemKeyStore } from "./secrets.ts"
import { createSystem } from "./system/system.ts"
import { say } from "./terminal.ts"
import { developmentRendererUrl, safeExternalUrl } from "./url-rules.ts"
import { createViews } from "./views/views.ts"
import { createMainWindow, type MainWindow } from "./window.ts"

export interface ShellOptions extends Pick<ShellApp, "name" | "version" | "isPackaged" | "paths"> {
  /** The browser's profile. */
  sessionData: string
  files: { page: string; bridgeScript: string; annotationScript: string }
}

/**
 * The parts refer to each other in a circle: `pages`, `window` and `views` each use one that is
 * declared after them. This holds because the callbacks run later; reading such a constant while
 * the shell is still being put together would throw.
 */
export function createShell({ sessionData, files, ...identity }: ShellOptions): Shell {
  const { platform, env } = process
  const { userData, home, root } = identity.paths
  const ended = new AbortController()
  const websiteUrl = env.ZODEZIDEZ_WEBSITE_URL || env.ZODEZIDEZ_GATEWAY_URL
  // Does nothing until `takeLock` has won the lock, so an instance without it can quit the same
  // way.
  let releaseLock = () => {}

  // A function, so that each page that connects is told the mode of that moment. Settings without
  // a value are left out of the object.
  const info = (): ShellInfo => ({
    mode: window.mode(),
    platform,
    ...(websiteUrl && { websiteUrl }),
    ...(env.ZODEZIDEZ_SUPPORT_URL && { supportUrl: env.ZODEZIDEZ_SUPPORT_URL }),
    ...(developmentRendererUrl() && { developerTools: true }),
  })

  const pages: Pages = createPages((page) => ({
    ...views.callsOf(page),
    fetchPicture,
    // The address comes from the page, so it is checked on this side; one that `safeExternalUrl`
    // rejects is dropped without a failure.
    async openUrl(value) {
      const url = safeExternalUrl(value)
      if (url) await system.openUrl(url)
    },
    paletteShortcut: () => window.emit("palette-shortcut", page),
    scriptFailed: () => window.emit("bridge-script-failed"),
    // The page may send this call whatever `developerTools` told it, hence the second look at the
    // development address.
    async devToolsShortcut() {
      if (developmentRendererUrl()) await window.toggleDevTools()
    },
  }))
  const window: MainWindow = createMainWindow({
    userData,
    profile: sessionData,
    pageRoot: files.page,
    bridgeScript: files.bridgeScript,
    onSocket: (admitted) => pages.add(admitted, info()),
    // A page does not count the focus as its own while one of its views has it.
    askFocus: () => [...pages.all().map((page) => page.remote.call("hasFocus")), ...views.askFocus()],
  })
  const views = createViews(window, pages, files.annotationScript)
  const system = createSystem({ pages, mode: window.mode, home, signal: ended.signal })

  const quit = createQuit({
    shutDown: window.shutDown,
    // The lock goes before the new process starts, which would otherwise knock at this one and
    // leave. For `node --flag main.js x` the arguments become `--flag main.js x`, because
    // `execPath` already stands for the first entry of `argv`.
    exit(relaunch) {
      ended.abort()
      releaseLock()
      if (relaunch) {
        const args = [...process.execArgv, ...process.argv.slice(1)]
        spawn(process.execPath, args, { cwd: root, detached: true, stdio: "inherit" })
      }
      process.exit()
    },
  })

  return {
    app: {
      ...identity,
      ...quit,
      platform,
      // A getter, since a plain property would freeze the value from before the window opened.
      get mode() {
        return window.mode()
      },
      get origin() {
        return window.origin()
      },
      annotationScriptUrl: views.scriptUrl,
      async takeLock(onSecondStart) {
        const lock = await takeInstanceLock(lockAddress(platform, userData), () => {
          onSecondStart()
          return window.tabInvitation() ?? ""
        })
        // The returned text was written by the instance that holds the lock; without any text, the
        // line with the app's name is printed.
        if ("release" in lock) releaseLock = lock.release
        else say(lock.reply || `${identity.name} is already running`)
        return "release" in lock
      },
    },
    window: window.controls,
    pages,
    views: views.controls,
    system,
    secrets: createSecrets(() => systemKeyStore(identity.name)),
    child: nodeChildren,
  }
}
