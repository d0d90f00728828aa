/** Which of the user's browsers shows the window, or why none can. */

import { posix, win32 } from "node:path"
import { findProgram, hasDisplay } from "../programs.ts"

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"]

/** Names on PATH first, then the usual install folders. */
function browserCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "win32") {
    // A variable that is not set is dropped, because `win32.join` throws on undefined.
    const roots = [env.LOCALAPPDATA, env.ProgramFiles, env["ProgramFiles(x86)"]].filter((root) => root !== undefined)
    const programs = [
      "Chromium/Application/chrome.exe",
      "Google/Chrome/Application/chrome.exe",
      "Microsoft/Edge/Application/msedge.exe",
    ]
    // Each browser is tried in all the folders before the next browser gets its turn, so Chrome in
    // the last folder still comes before Edge in the first.
    return ["chrome.exe", "msedge.exe", ...programs.flatMap((file) => roots.map((root) => win32.join(root, file)))]
  }
  if (platform !== "darwin") return [...NAMES, "/opt/google/chrome/chrome", "/opt/microsoft/msedge/msedge"]
  const roots = ["/Applications", posix.join(env.HOME ?? "/", "Applications")]
  const apps = ["Chromium", "Google Chrome", "Microsoft Edge"]
  return [...NAMES, ...apps.flatMap((app) => roots.map((root) => `${root}/${app}.app/Contents/MacOS/${app}`))]
}

/**
 * A browser named in the environment replaces the candidates altogether: if it is not found, no
 * other is tried. "none" is checked before the display, so that reason is given even without one.
 */
export function findBrowser(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  find = (name: string) => findProgram(name, env),
): { program: string } | { missing: string } {
  const chosen = env.RADAD_BROWSER
  if (chosen === "none") return { missing: "RADAD_BROWSER is none" }
  if (!hasDisplay(platform, env)) return { missing: "there is no display" }
  // The iterator is lazy, so the lookups stop at the first program found.
  const program = (chosen ? [chosen] : browserCandidates(platform, env)).values().map(find).find(Boolean)
  if (program) return { program }
  return { missing: chosen ? `RADAD_BROWSER names no program: ${chosen}` : "no Chromium, Chrome or Edge was found" }
}
