// Finds files by a pattern and matches paths against one.
import { type GlobOptions, glob, globSync } from "glob"
import { minimatch } from "minimatch"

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

const translate = ({ cwd = process.cwd(), absolute = false, dot = false, symlink, include }: Options) =>
  ({ cwd, absolute, dot, follow: symlink ?? false, nodir: include !== "all" }) satisfies GlobOptions

export const scan = (pattern: string, options: Options = {}): Promise<Array<string>> =>
  glob(pattern, translate(options))

export const scanSync = (pattern: string, options: Options = {}): Array<string> => globSync(pattern, translate(options))

export const match = (pattern: string, path: string) => minimatch(path, pattern, { dot: true })
