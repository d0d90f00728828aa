// Where a recorded file name points: it may be absolute, relative to the project or to its repository, and on Windows
// an absolute path without its drive.
import { posix, win32 } from "node:path"
import { unquoteGitPath } from "./git-patch.ts"

export interface GitLocation {
  readonly topLevel: string
  /** The project's path in the repository, with a "/" at its end; empty at the top level. */
  readonly prefix: string
}

const withoutDrive = (path: string) => path.replaceAll("\\", "/").slice(3)
const liesBelow = (folder: string, name: string) => folder !== "" && name.startsWith(`${folder}/`)

/** Nothing for a name that surely lies elsewhere. Whether the path is in the project is for its real path to say. */
export function recordedPath(
  root: string,
  git: GitLocation | undefined,
  recorded: string,
  platform = process.platform,
): string | undefined {
  const path = platform === "win32" ? win32 : posix
  const file = unquoteGitPath(recorded)
  if (path.isAbsolute(file)) return path.resolve(root, file)
  const name = platform === "win32" ? file.replaceAll("\\", "/") : file
  if (platform === "win32") {
    const shortRoot = withoutDrive(root)
    if (liesBelow(shortRoot, name)) return path.join(root, name.slice(shortRoot.length + 1))
    if (liesBelow(withoutDrive(git?.topLevel ?? ""), name) || liesBelow(posix.dirname(shortRoot), name))
      return undefined
  }
  return path.join(root, git && name.startsWith(git.prefix) ? name.slice(git.prefix.length) : name)
}
