// The folder of the user's global agent configuration: the settings screens write it, the local server reads it.
import { homedir } from "node:os"
import { posix, win32 } from "node:path"

export const canonicalGlobalConfigDirectory = (
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
) => {
  const named = env.RODEZARUR_OZIRUZ_IDI?.trim()
  if (named) return named
  const { join } = platform === "win32" ? win32 : posix
  const appData = platform === "win32" ? env.APPDATA?.trim() : undefined
  return join(appData || env.XDG_CONFIG_HOME?.trim() || join(home, ".config"), "zodezidez")
}
