// Places in a user's home that the operating system guards: merely looking at them makes it ask the user.
import { homedir } from "node:os"
import { posix, win32 } from "node:path"

const macFolders = [
  "Music",
  "Pictures",
  "Movies",
  "Downloads",
  "Desktop",
  "Documents",
  "Public",
  "Applications",
  "Library",
]

const macLibrary = [
  ...["Application Support/AddressBook", "Calendars", "Mail", "Messages", "Safari", "Cookies"],
  ...["Application Support/com.apple.TCC", "PersonalizationPortrait", "Metadata/CoreSpotlight", "Suggestions"],
]

const macRoot = ["/.DocumentRevisions-V100", "/.Spotlight-V100", "/.Trashes", "/.fseventsd"]

const windowsFolders = ["AppData", "Downloads", "Desktop", "Documents", "Pictures", "Music", "Videos", "OneDrive"]

/** The names of the guarded folders directly in the home directory. */
export const names = (platform = process.platform): ReadonlySet<string> =>
  new Set(platform === "darwin" ? macFolders : platform === "win32" ? windowsFolders : [])

const ownHome = homedir()

export const paths = (platform = process.platform, home = ownHome): ReadonlyArray<string> => {
  const { join } = platform === "win32" ? win32 : posix
  const folders = Array.from(names(platform), (name) => join(home, name))
  if (platform !== "darwin") return folders
  return [...folders, ...macLibrary.map((name) => join(home, "Library", name)), ...macRoot]
}
