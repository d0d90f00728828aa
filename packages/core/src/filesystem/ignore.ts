// What a project holds beside its own work: installed packages, results of builds, logs, files of editors.
import { match as matchGlob } from "../util/glob.ts"

export const FOLDERS: ReadonlyArray<string> = [
  ...["node_modules", "bower_components", ".pnpm-store", "vendor", ".npm"],
  ...["dist", "build", "out", ".next", "target", "bin", "obj"],
  ...[".git", ".svn", ".hg", ".vscode", ".idea"],
  ...[".turbo", ".output", "desktop", ".sst", ".cache", ".webkit-cache"],
  ...["__pycache__", ".pytest_cache", "mypy_cache", ".history", ".gradle"],
]

export const FILES: ReadonlyArray<string> = [
  ...["**/*.swp", "**/*.swo", "**/*.pyc", "**/.DS_Store", "**/Thumbs.db"],
  ...["**/logs/**", "**/tmp/**", "**/temp/**", "**/*.log", "**/coverage/**", "**/.nyc_output/**"],
]

export const PATTERNS: ReadonlyArray<string> = [...FILES, ...FOLDERS]

const folders = new Set(FOLDERS)

export interface Options {
  /** Further globs to ignore. */
  readonly extra?: ReadonlyArray<string> | undefined
  /** Globs that are never ignored. */
  readonly whitelist?: ReadonlyArray<string> | undefined
}

export const match = (path: string, { extra = [], whitelist = [] }: Options = {}) => {
  const matches = (glob: string) => matchGlob(glob, path)
  if (whitelist.some(matches)) return false
  return path.split(/[\\/]/).some((part) => folders.has(part)) || FILES.some(matches) || extra.some(matches)
}
