/** Finds file paths in patches, in free text and in the fields of a tool's JSON. */
import { lastSegment } from "../../../../bridge/last-segment.ts"
import { readDiff } from "../../../render/code/diff.ts"
import { revealHidden } from "../../../render/reveal-hidden.ts"
import { firstFound } from "./parsed-call.ts"

const PATH_KEYS = ["filePath", "filepath", "path", "file", "filename", "targetFile", "target_file", "absolutePath"]

/** The patterns for free text are quadratic in the length of a line, and no path stands in a longer one. */
const MAX_LINE_LENGTH = 2000
/** A model may nest its arguments deeper than the stack reaches. */
const MAX_FIELD_DEPTH = 64

export const INDEX_HEADER = /^Index:\s+(.+)/
export const FILE_HEADER = /^\*\*\* (?:Add|Update|Delete) File:\s+(.+)/
export const MOVE_HEADER = /^\*\*\* Move to:\s+(.+)/
const NEW_SIDE_HEADER = /^\+\+\+\s+(.+)/
const INDEX_OR_SIDE_HEADER = /^(?:Index:|---|\+\+\+)\s+(.+)/

const DRIVE_PATH = /[a-z]:[^\r\n"<>|?*]+\.[a-z0-9]+/gi
const RELATIVE_PATH = /(?<![\w.-])[\w.-]+[\\/][^\r\n"<>|?*]+\.[a-z0-9]+/gi
const PATH_TOKEN = /(?<![\w.-])[\w.-]+[\\/][\w./\\-]+\.[a-z][a-z0-9]{0,15}\b/i
const NAME_TOKEN = /(?<![\w.-])[\w.-]+\.[a-z][a-z0-9]{0,15}\b/i

export function baseName(path: string): string {
  return lastSegment(path) ?? path
}

/** A file's name as people read it. */
export const shownName = (path: string) => revealHidden(baseName(path))

export function pathKey(path: string): string {
  return path.replaceAll("\\", "/").toLowerCase()
}

/** Without empty paths and without repetitions; the first spelling stays. */
export function distinctPaths(paths: readonly string[]): string[] {
  const byKey = new Map<string, string>()
  for (const path of paths) if (path && !byKey.has(pathKey(path))) byKey.set(pathKey(path), path)
  return [...byKey.values()]
}

/** A tool answers with the absolute path of a file that it was asked for by a relative one. They are one file. */
export function spelledAsAsked(path: string, asked: readonly string[]): string {
  const key = pathKey(path)
  if (!/^(?:[a-z]:)?\//.test(key)) return path
  const matches = asked.filter((relative) => key.endsWith(`/${pathKey(relative).replace(/^(?:\.{1,2}\/)+/, "")}`))
  return matches.toSorted((left, right) => right.length - left.length)[0] ?? path
}

export function normalizePatchPath(written: string): string {
  const [beforeTab = ""] = written.trim().replace(/^"|"$/g, "").split("\t", 1)
  const path = beforeTab.trim().replace(/^[ab]\//, "")
  return path === "/dev/null" ? "" : path
}

function isAddress(text: string): boolean {
  if (/^https?:\/\//i.test(text)) return true
  const address = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})(?::\d{1,5})?$/.exec(text)
  return address?.slice(1).every((part) => Number(part) <= 255) ?? false
}

const looksLikeFile = (path: string) => !isAddress(path) && /\.[a-z][a-z0-9]{0,15}$/i.test(baseName(path))

/** The paths as written in a patch's file headers, one family of headers after another. */
export function headerPaths(text: string, ...families: RegExp[]): string[] {
  if (!/^(?:Index:|---|\+\+\+|\*\*\* )/m.test(text)) return []
  const headers = readDiff(text).filter(({ kind, raw }) => kind === "header" && raw.length <= MAX_LINE_LENGTH)
  return families.flatMap((family) => headers.flatMap(({ raw }) => family.exec(raw)?.[1]?.trim() ?? []))
}

export function patchFilePaths(text: string): string[] {
  const paths = headerPaths(text, INDEX_HEADER, NEW_SIDE_HEADER, FILE_HEADER, MOVE_HEADER)
  return distinctPaths(paths.map(normalizePatchPath).filter(looksLikeFile))
}

export function looseFilePaths(text: string): string[] {
  const short = shortLines(text)
  const paths = [
    ...headerPaths(text, INDEX_OR_SIDE_HEADER, FILE_HEADER, MOVE_HEADER),
    ...(short.match(DRIVE_PATH) ?? []),
    ...(short.match(RELATIVE_PATH) ?? []),
  ]
  return distinctPaths(paths.map(normalizePatchPath))
}

export function pathLikeToken(text: string): string {
  const short = shortLines(text)
  const [token = ""] = PATH_TOKEN.exec(short) ?? NAME_TOKEN.exec(short) ?? []
  return isAddress(token) ? "" : token
}

function shortLines(text: string): string {
  return text
    .split("\n")
    .filter((line) => line.length <= MAX_LINE_LENGTH)
    .join("\n")
}

/** The texts under a path key at any depth: an object's own first, then those of its values. */
function pathFields(value: unknown, depth = 0): string[] {
  if (typeof value !== "object" || value === null || depth > MAX_FIELD_DEPTH) return []
  const own = PATH_KEYS.map((key) => Reflect.get(value, key)).filter((field) => typeof field === "string")
  return [...own, ...Object.values(value).flatMap((nested) => pathFields(nested, depth + 1))]
}

export function firstPathField(value: unknown): string {
  return firstFound(pathFields(value), (field) => (isAddress(field.trim()) ? "" : field.trim()))
}

export function allPathFields(value: unknown): string[] {
  return pathFields(value)
    .map(normalizePatchPath)
    .filter((path) => !isAddress(path))
}
