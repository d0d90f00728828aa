// A configuration file may say `{env:NAME}` or `{file:path}` where the page is shown what that stands for, often a key.
// These functions put the references back into what returns from the page.
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { FileSteps } from "../config-files/file-steps.ts"

const REFERENCE = /(\{(?:env|file):[^}]+\})/
const FILE_REFERENCES = /\{file:([^}]+)\}/g
/** A shorter value inside an edited text is more likely a coincidence than a secret. */
const SHORTEST_SECRET = 4

export const hasReference = (text: string) => REFERENCE.test(text)

/** With empty braces where the references stood. */
export const withoutReferences = (text: string) => text.replace(new RegExp(REFERENCE, "g"), "{}")

type Resolution = readonly [value: string, reference: string]

/** What the references of a text stood for, told by the fixed text between them. */
function resolutions(spelled: unknown, resolved: unknown): Resolution[] {
  if (Array.isArray(spelled) && Array.isArray(resolved)) {
    return spelled.flatMap((item, index) => resolutions(item, resolved[index]))
  }
  if (typeof spelled !== "string" || typeof resolved !== "string") return []
  const [head = "", ...parts] = spelled.trim().split(REFERENCE)
  const text = resolved.trim()
  if (parts.length === 0 || !text.startsWith(head)) return []

  const found: Resolution[] = [[text, spelled]]
  let start = head.length
  for (let index = 0; index < parts.length; index += 2) {
    const after = parts[index + 1]!
    const end = index + 2 === parts.length ? text.lastIndexOf(after) : text.indexOf(after, start)
    if (end < start) break
    found.push([text.slice(start, end), parts[index]!])
    start = end + after.length
  }
  return found
}

function restore(text: string, known: readonly Resolution[]): string {
  const [first, ...rest] = known
  if (!first || text === "") return text
  const [value, reference] = first
  if (text === value) return reference
  const pieces = value.length < SHORTEST_SECRET ? [text] : text.split(value)
  return pieces.map((piece) => restore(piece, rest)).join(reference)
}

/** An edited text or list of texts, with a reference again wherever its value is still there. */
export function withReferences(edited: unknown, spelled: unknown, resolved: unknown): unknown {
  const known = resolutions(spelled, resolved).sort(([left], [right]) => right.length - left.length)
  return mapTexts(edited, (text) => restore(text, known))
}

function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value)
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change))
  if (!isPlainObject(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapTexts(item, change)]))
}

/** Where a `{file:}` of that configuration file leads; nothing when only the server can tell. */
const locate = ({ path }: FileSteps, configFile: string, name: string) =>
  name.startsWith("~") || name.includes("{") ? undefined : path.resolve(path.dirname(configFile), name)

/** A value of one file, fit for a file in another folder. */
export const withAbsoluteReferences = (files: FileSteps, configFile: string, value: unknown) =>
  mapTexts(value, (text) =>
    text.replace(FILE_REFERENCES, (reference, name: string) => {
      const file = locate(files, configFile, name)
      return file ? `{file:${file.split(files.path.sep).join("/")}}` : reference
    }),
  )

/** The server refuses a whole configuration over one missing file, and the settings could then not undo the edit. */
export async function requireReferencedFiles(files: FileSteps, configFile: string, value: unknown) {
  for (const [reference, name] of JSON.stringify(value ?? null).matchAll(FILE_REFERENCES)) {
    const file = locate(files, configFile, name!)
    if (file && (await files.read(file)) === undefined) throw new Error(`Файл по ссылке ${reference} не найден`)
  }
}
