// Folders of this system's own that nobody else on the machine may look into: they hold parts of the user's projects,
// the output of commands, and keys.
import { chmodSync, lstatSync, mkdirSync, statSync } from "node:fs"

const isOpen = (mode: number) => (mode & 0o077) !== 0

/** Creates a folder with its missing parents. An existing one is closed to others where that is possible. */
export const makePrivateFolder = (path: string) => {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  try {
    if (isOpen(statSync(path).mode)) chmodSync(path, 0o700)
  } catch {
    // The folder may be somebody else's, or its file system may have no modes. It served before and still does.
  }
}

/**
 * Makes a folder where everybody may write, and so may have taken its name. False when it isn't the user's own, or
 * others can look into it.
 */
export const makePrivateFolderAmongOthers = (path: string) => {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 })
    const folder = lstatSync(path)
    // Windows has neither such numbers nor modes; there each user has a place of his own for temporary files.
    const user = process.geteuid?.()
    // Asked before the mode is changed: a stranger's link could name any folder of the user's.
    if (!folder.isDirectory() || (user !== undefined && folder.uid !== user)) return false
    makePrivateFolder(path)
    return user === undefined || !isOpen(statSync(path).mode)
  } catch {
    return false
  }
}
