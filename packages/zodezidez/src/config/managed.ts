// Configuration that an administrator manages for the whole machine: a system directory, and on macOS the preferences
// that device management installs.
import { userInfo } from "node:os"
import { posix, win32 } from "node:path"
import * as Filesystem from "../util/filesystem.ts"
import * as Process from "../util/process.ts"

export const MANAGED_PLIST_DOMAIN = "ai.zodezidez.managed"

/** What the profile says about itself. */
export const PLIST_META: ReadonlySet<string> = new Set([
  "PayloadDisplayName",
  "PayloadIdentifier",
  "PayloadType",
  "PayloadUUID",
  "PayloadVersion",
  "_manualProfile",
])

export const systemManagedConfigDir = (platform: NodeJS.Platform = process.platform) => {
  if (platform === "darwin") return "/Library/Application Support/zodezidez"
  if (platform === "win32") return win32.join(process.env.ProgramData || "C:\\ProgramData", "zodezidez")
  return "/etc/zodezidez"
}

/** The directory need not exist. */
export const managedConfigDir = () => process.env.ZODEZIDEZ_TEST_MANAGED_CONFIG_DIR || systemManagedConfigDir()

export const parseManagedPlist = (json: string) =>
  JSON.stringify(Object.fromEntries(Object.entries(JSON.parse(json)).filter(([key]) => !PLIST_META.has(key))))

export interface ManagedPreferences {
  readonly source: string
  readonly text: string
}

interface System {
  readonly platform: NodeJS.Platform
  readonly exists: (path: string) => Promise<boolean>
  readonly convert: (path: string) => Promise<{ readonly code: number; readonly text: string }>
}

const system: System = {
  platform: process.platform,
  exists: Filesystem.exists,
  convert: (path) => Process.text(["plutil", "-convert", "json", "-o", "-", path], { nothrow: true }),
}

/** The user's own preferences go before the machine's; those that cannot be converted are passed over. */
export const readManagedPreferences = async (on: System = system): Promise<ManagedPreferences | undefined> => {
  if (on.platform !== "darwin") return undefined
  const folder = "/Library/Managed Preferences"
  const file = `${MANAGED_PLIST_DOMAIN}.plist`
  for (const path of [posix.join(folder, userName(), file), posix.join(folder, file)]) {
    if (!(await on.exists(path))) continue
    const { code, text } = await on.convert(path)
    if (code === 0) return { source: `mobileconfig:${path}`, text: parseManagedPlist(text) }
  }
  return undefined
}

const userName = () => {
  try {
    return userInfo().username || "user"
  } catch {
    return "user"
  }
}
