// Paths in the database have one form on every platform: with forward slashes. The column types here translate, so
// that the rest of the system only sees paths of its own platform.
import type { AbsolutePath } from "@zodezidez/schema/base"
import { customType } from "drizzle-orm/sqlite-core"

const system = process.platform

export const storagePath = (path: string, platform = system) =>
  platform === "win32" ? path.replaceAll("\\", "/") : path

/** Whether a stored path begins with a drive or names a network share. */
export const isWindowsStoragePath = (path: string) => /^(?:[a-z]:\/|\/\/)/i.test(path)

export const absolute = (path: string, platform = system) => {
  const stored = storagePath(path, platform)
  if (stored.startsWith("/") || (platform === "win32" && isWindowsStoragePath(stored))) return stored
  throw new Error(`Path is not absolute: ${path}`)
}

export const toPlatform = (path: string, platform = system) =>
  platform === "win32" && isWindowsStoragePath(path) ? path.replaceAll("/", "\\") : path

const fromStorage = (path: string) => toPlatform(absolute(path)) as AbsolutePath

export const absoluteColumn = customType<{ data: AbsolutePath; driverData: string }>({
  dataType: () => "text",
  toDriver: (path) => absolute(path),
  fromDriver: fromStorage,
})

/** An absolute path, or the empty text for none. */
export const directoryColumn = customType<{ data: string; driverData: string }>({
  dataType: () => "text",
  toDriver: (path) => path && absolute(path),
  fromDriver: (path) => path && fromStorage(path),
})

/** A path inside something else. It keeps its forward slashes when it is read. */
export const pathColumn = customType<{ data: string; driverData: string }>({
  dataType: () => "text",
  toDriver: (path) => storagePath(path),
  fromDriver: (path) => storagePath(path),
})

export const absoluteArrayColumn = customType<{ data: ReadonlyArray<AbsolutePath>; driverData: string }>({
  dataType: () => "text",
  toDriver: (paths) => JSON.stringify(paths.map((path) => absolute(path))),
  fromDriver: (text) => (JSON.parse(text) as ReadonlyArray<string>).map(fromStorage),
})
