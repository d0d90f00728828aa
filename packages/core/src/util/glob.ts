// Finds files by a pattern and matches paths against one.
import { type GlobOptions, glob, globSync, type IgnoreLike } from "glob"
import { Minimatch } from "minimatch"

export interface Options {
  readonly cwd?: string | undefined
  readonly absolute?: boolean | undefined
  /** Wildcards also match names that begin with a dot. */
  readonly dot?: boolean | undefined
  /** Follow symbolic links. */
  readonly symlink?: boolean | undefined
  /** Files only, unless "all" asks for directories too. */
  readonly include?: "file" | "all" | undefined
}

type Path = Parameters<NonNullable<IgnoreLike["childrenIgnored"]>>[0]

/** Whether a link leads back to a folder that it lies in. Followed, it would never end. */
const closesCircle = (path: Path) => {
  if (!path.isSymbolicLink()) return false
  const target = path.realpathSync()?.fullpath()
  for (let folder = path.parent; target !== undefined && folder; folder = folder.parent) {
    if (folder.realpathSync()?.fullpath() === target) return true
  }
  return false
}

const translate = ({ cwd = process.cwd(), absolute = false, dot = false, symlink, include }: Options) =>
  ({
    cwd,
    absolute,
    dot,
    follow: symlink ?? false,
    nodir: include !== "all",
    ...(symlink && { ignore: { childrenIgnored: closesCircle } }),
  }) satisfies GlobOptions

export const scan = (pattern: string, options: Options = {}): Promise<Array<string>> =>
  glob(pattern, translate(options))

export const scanSync = (pattern: string, options: Options = {}): Array<string> => globSync(pattern, translate(options))

export const matcher = (pattern: string) => {
  const compiled = new Minimatch(pattern, { dot: true })
  return (path: string) => compiled.match(path)
}

export const match = (pattern: string, path: string) => matcher(pattern)(path)
