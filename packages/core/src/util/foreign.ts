// Searches for settings and programs climb above the opened folder, also through places where everybody may put files,
// such as the one for temporary files. What strangers have put there must not steer the agent.
import { lstatSync, readdirSync, statSync } from "node:fs"
import { dirname, join } from "node:path"
import { contains } from "./path.ts"

/** Windows has no such numbers: there nothing counts as foreign. */
const user = process.geteuid?.()

type Owners = ReadonlyArray<number | undefined>

/** A link and what it names may have two owners. */
const belongsTo = (owners: Owners, path: string) =>
  owners.includes(lstatSync(path).uid) && owners.includes(statSync(path).uid)

/** Only where everybody may write is there a need to look. */
const isOpenToAll = (path: string) => {
  const { mode } = statSync(path)
  return (mode & 0o170000) === 0o040000 && (mode & 0o002) !== 0
}

const holdsOthers = (folder: string, owners: Owners): boolean =>
  readdirSync(folder, { withFileTypes: true }).some((entry) => {
    const path = join(folder, entry.name)
    return !owners.includes(lstatSync(path).uid) || (entry.isDirectory() && holdsOthers(path, owners))
  })

/**
 * Whether something outside the opened folder belongs neither to the user nor to root nor to that folder's owner. So
 * does what lies in a stranger's folder or is reached through a stranger's link, and a folder to which strangers have
 * added something.
 */
export const isForeign = (path: string, opened: string) => {
  if (user === undefined || contains(opened, path)) return false
  try {
    const owners = [user, 0, statSync(opened, { throwIfNoEntry: false })?.uid]
    for (let step = path; !contains(step, opened); step = dirname(step)) {
      if (!belongsTo(owners, step)) return true
    }
    return isOpenToAll(path) && !contains(path, opened) && holdsOthers(path, owners)
  } catch {
    // What can't be looked at is not known to be anybody's.
    return true
  }
}
