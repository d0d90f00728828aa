/** What the app is called and where it keeps its data. A checkout has a profile of its own beside an installed app's. */

import { existsSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { isAbsolute, join, posix, win32 } from "node:path"

/**
 * Works out the app's name, version and folders from the folder it runs in and the environment.
 * `identifyApp` gathers the facts from disk and process, and `resolveProfilePaths` turns them into
 * paths without touching the disk, so it can be tested with plain values.
 */
function appDataDirectory(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string {
  if (platform === "win32") return env.APPDATA || win32.join(home, "AppData", "Roaming")
  if (platform === "darwin") return posix.join(home, "Library", "Application Support")
  // A relative value counts as unset: "conf" leads to `.config` under the home folder, "/conf" is
  // taken as it is.
  return env.XDG_CONFIG_HOME?.startsWith("/") ? env.XDG_CONFIG_HOME : posix.join(home, ".config")
}

export interface ProfileInput {
  appData: string
  appName: string
  isPackaged: boolean
  testProfileDir?: string | undefined
}

/** An installed app ignores `testProfileDir`. */
export function resolveProfilePaths({ appData, appName, isPackaged, testProfileDir }: ProfileInput) {
  // An empty test folder is falsy too, so it falls back to the default folder.
  const userData = (!isPackaged && testProfileDir) || join(appData, appName)
  if (!isAbsolute(userData)) throw new Error("RADAD_TEST_PROFILE_DIR must be an absolute path")
  return { userData, sessionData: join(userData, "session") }
}

export function identifyApp(root: string) {
  // A `src/main` folder under `root` marks a checkout, whose different name then yields a
  // different `userData`.
  const isPackaged = !existsSync(join(root, "src", "main"))
  const name = isPackaged ? "Zodez Idez" : "Zodez Idez Dev"
  const { version }: { version: string } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"))
  const home = homedir()
  const { userData, sessionData } = resolveProfilePaths({
    appData: appDataDirectory(process.platform, process.env, home),
    appName: name,
    isPackaged,
    testProfileDir: process.env.RADAD_TEST_PROFILE_DIR,
  })
  return { name, version, isPackaged, sessionData, paths: { root, userData, logs: join(userData, "logs"), home } }
}
