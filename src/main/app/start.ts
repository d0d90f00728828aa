/** The host's start-up, in order: profile, single instance, log, then the window and the services side by side. */

import { accessSync, constants, mkdirSync } from "node:fs"
import { setImmediate as nextTurn } from "node:timers/promises"
import { getSystemErrorMessage } from "node:util"
import { initializeCrashReporter } from "../diagnostics/crash-reporter.ts"
import { createDiagnostics, echoProblems } from "../diagnostics/log.ts"
import type { Shell } from "../shell/contract.ts"
import { createShell } from "../shell/create-shell.ts"
import { sayFailure } from "../shell/terminal.ts"
import { developmentRendererUrl } from "../shell/url-rules.ts"
import { builtFiles } from "../util/built-files.ts"
import { identifyApp } from "./identity.ts"
import { wireWindowRecovery } from "./window-recovery.ts"

// One Ctrl+C arrives twice under npm, from the terminal and from npm. The echo must not cut the quit short.
const SIGNAL_ECHO_MS = 500

export async function startApp() {
  const files = builtFiles()
  const identity = identifyApp(files.root)
  // An installed app gives the bridge to its own page only, whatever a developer's environment names.
  if (identity.isPackaged) delete process.env.RADAD_RENDERER_URL
  if (!openProfile(identity.paths.userData)) return

  const shell = createShell({ ...identity, files })
  const { app, window } = shell
  const bringForward = () => window.focus().catch((error) => sayFailure("Could not bring the window forward", error))
  if (!(await app.takeLock(bringForward))) return app.quit()
  quitOnSignals(shell)

  const diagnostics = developmentRendererUrl() ? createDiagnostics() : createDiagnostics(echoProblems)
  app.onBeforeQuit(diagnostics.stopDiagnostics)
  await diagnostics.startDiagnostics(app.paths.logs)

  wireWindowRecovery(shell, diagnostics.writeDiagnostic)
  window.on("palette-shortcut", (page) => page.push("app:command-palette"))
  // Also on macOS: the host has no dock icon by which a window could be asked for again.
  window.on("closed", app.quit)
  // Loading the services blocks the thread, so `window.open` gets this turn to spawn the browser.
  const serving = nextTurn()
    .then(() => import("./serve-pages.ts"))
    .then(({ servePages }) => servePages(shell, diagnostics))
  const [services] = await Promise.all([serving, window.open(serving)])
  if (window.isOpen) services.start()
}

/** Nothing works without a folder to write to, so the start ends here, with a sentence in place of a stack trace. */
function openProfile(folder: string) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK | constants.X_OK)
    initializeCrashReporter(folder)
    return true
  } catch (error) {
    const { errno = 0 } = error as NodeJS.ErrnoException
    console.error(`Zodez Idez can't write to its profile folder ${folder}: ${getSystemErrorMessage(errno)}`)
    process.exitCode = 1
    return false
  }
}

function quitOnSignals({ app }: Shell) {
  let last = Number.NEGATIVE_INFINITY
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      if (performance.now() - last > SIGNAL_ECHO_MS) app.quit()
      last = performance.now()
    })
  }
}
