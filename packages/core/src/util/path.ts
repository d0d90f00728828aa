// Path functions that need no service. Those that differ by platform take it as an argument.
import { realpathSync } from "node:fs"
import { posix, win32 } from "node:path"
import { isMissing } from "./missing.ts"

const system = process.platform
const rules = (platform: NodeJS.Platform) => (platform === "win32" ? win32 : posix)

const drivePrefixes = [
  /^\/([a-z]):(?:[\\/]|$)/i,
  /^\/([a-z])(?:\/|$)/i,
  /^\/cygdrive\/([a-z])(?:\/|$)/i,
  /^\/mnt\/([a-z])(?:\/|$)/i,
]

/** Under Windows, turns the drive prefixes of POSIX-style shells into a drive root. */
export const windowsPath = (path: string, platform = system) => {
  if (platform !== "win32") return path
  for (const prefix of drivePrefixes) {
    const match = prefix.exec(path)
    if (match) return `${match[1]!.toUpperCase()}:/${path.slice(match[0].length)}`
  }
  return path
}

const real = (path: string) => {
  try {
    return realpathSync.native(path)
  } catch (error) {
    if (isMissing(error)) return path
    throw error
  }
}

/** Under Windows, the path as the file system spells it. */
export const normalizePath = (path: string, platform = system) => {
  if (platform !== "win32") return path
  const absolute = win32.normalize(win32.resolve(windowsPath(path, platform)))
  try {
    return realpathSync.native(absolute)
  } catch {
    return absolute
  }
}

/** `normalizePath` for a pattern that may end in a wildcard for everything below a folder. */
export const normalizePathPattern = (pattern: string, platform = system) => {
  if (platform !== "win32" || pattern === "*") return pattern
  const folder = /^(.*)[\\/]\*$/s.exec(pattern)?.[1]
  if (folder === undefined) return normalizePath(pattern, platform)
  return win32.join(normalizePath(/^[a-z]:$/i.test(folder) ? `${folder}\\` : folder, platform), "*")
}

/** The absolute form of a path, its real path when it exists. */
export const resolve = (path: string) => normalizePath(real(rules(system).resolve(windowsPath(path))))

/** A path that users write with "~/" for their home directory. */
export const expandHome = (path: string, home: string) =>
  path.startsWith("~/") ? rules(system).join(home, path.slice(2)) : path

/** Whether a path is a folder itself or lies below it, judged by the texts alone. */
export const contains = (parent: string, child: string, platform = system) => {
  const { relative, isAbsolute, sep } = rules(platform)
  const path = relative(parent, child)
  return !isAbsolute(path) && path !== ".." && !path.startsWith(`..${sep}`)
}

export const overlaps = (a: string, b: string) => contains(a, b) || contains(b, a)

/** A directory and those above it, nearest first, up to and including `stop` (the root when it is never met). */
export const ancestors = function* (start: string, stop?: string) {
  const { dirname } = rules(system)
  for (let current = start; ; current = dirname(current)) {
    yield current
    if (current === stop || dirname(current) === current) return
  }
}
