// Files for code that runs outside the service runtime: the meaning of the file-system service, as plain functions
// and promises.
import { createWriteStream, existsSync, type Stats, statSync } from "node:fs"
import { chmod, mkdir, readFile, stat as statFile, writeFile } from "node:fs/promises"
import { dirname, isAbsolute, join, resolve as resolvePath } from "node:path"
import { pipeline } from "node:stream/promises"
import { fileURLToPath } from "node:url"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { makeRuntime } from "@zodezidez/core/effect/runtime"
import * as FSUtil from "@zodezidez/core/fs-util"
import { isForeign } from "@zodezidez/core/util/foreign"
import * as Glob from "@zodezidez/core/util/glob"
import { isMissing, unlessMissing } from "@zodezidez/core/util/missing"
import { ancestors } from "@zodezidez/core/util/path"

export { mimeType } from "@zodezidez/core/util/mime-type"
export {
  contains,
  normalizePath,
  normalizePathPattern,
  overlaps,
  resolve,
  windowsPath,
} from "@zodezidez/core/util/path"

export const exists = async (path: string) => existsSync(path)

export const isDir = async (path: string) => {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

export const stat = (path: string): Stats | undefined => statSync(path, { throwIfNoEntry: false })

export const statAsync = (path: string): Promise<Stats | undefined> => unlessMissing(statFile(path))

export const size = async (path: string) => stat(path)?.size ?? 0

export const readText = (path: string) => readFile(path, "utf8")
export const readJson = async (path: string): Promise<unknown> => JSON.parse(await readText(path))
export const readBytes = (path: string): Promise<Uint8Array> => readFile(path)
export const readArrayBuffer = async (path: string): Promise<ArrayBuffer> =>
  Uint8Array.from(await readFile(path)).buffer

/** Writes in place, creating missing directories. The mode is that of a new file; an existing one keeps its own. */
export const write = async (path: string, content: string | Uint8Array, mode?: number) => {
  const options = mode === undefined ? {} : { mode }
  try {
    await writeFile(path, content, options)
  } catch (error) {
    if (!isMissing(error)) throw error
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content, options)
  }
}

export const writeJson = (path: string, value: unknown, mode?: number) =>
  write(path, JSON.stringify(value, null, 2), mode)

export const writeStream = async (path: string, stream: AsyncIterable<Uint8Array>, mode?: number) => {
  await mkdir(dirname(path), { recursive: true })
  await pipeline(stream, createWriteStream(path))
  if (mode !== undefined) await chmod(path, mode)
}

export const resolveFilePath = (root: string, file: string) => {
  if (file.startsWith("file://")) return fileURLToPath(file)
  return isAbsolute(file) ? file : resolvePath(root, file)
}

export interface UpOptions {
  readonly targets: ReadonlyArray<string>
  readonly start: string
  readonly stop?: string | undefined
  /** The folder that the user has opened, where the search does not begin there. */
  readonly opened?: string | undefined
}

const runtime = makeRuntime(FSUtil.Service, LayerNode.compile(FSUtil.node))

export const warnForeign = (path: string) => void runtime.runFork(() => FSUtil.warnForeign(path))

/** The searches upwards leave out what lies outside the opened folder and is a stranger's. */
const isUsable = (path: string, opened: string) => {
  if (!isForeign(path, opened)) return true
  warnForeign(path)
  return false
}

const existing = function* (folders: Iterable<string>, targets: ReadonlyArray<string>, opened: string) {
  for (const folder of folders) {
    for (const target of targets) {
      const path = join(folder, target)
      if (existsSync(path) && isUsable(path, opened)) yield path
    }
  }
}

/** The existing paths of the targets in a directory and those above it, nearest first, looked up as they are taken. */
export const up = async function* ({ targets, start, stop, opened = start }: UpOptions) {
  yield* existing(ancestors(start, stop), targets, opened)
}

export const findUp = async (
  target: string | ReadonlyArray<string>,
  start: string,
  stop?: string,
  options: { readonly rootFirst?: boolean | undefined; readonly opened?: string | undefined } = {},
) => {
  const { rootFirst, opened = start } = options
  const folders = [...ancestors(start, stop)]
  return [...existing(rootFirst ? folders.toReversed() : folders, [target].flat(), opened)]
}

export const globUp = async (pattern: string, start: string, stop?: string) => {
  const found: Array<string> = []
  for (const cwd of ancestors(start, stop)) {
    // A directory that can't be searched holds nothing that could be used.
    found.push(...(await Glob.scan(pattern, { cwd, absolute: true, dot: true }).catch(() => [])))
  }
  return found.filter((path) => isUsable(path, start))
}
