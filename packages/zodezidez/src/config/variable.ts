// Expands the references of a configuration text: `{env:NAME}` and `{file:path}`. The expanded text may hold secrets,
// so it knows where each part of it was written: whoever reports a fault quotes that instead.
import { readFile } from "node:fs/promises"
import { homedir } from "node:os"
import { dirname, resolve } from "node:path"
import { own } from "@zodezidez/core/util/merge"
import { isMissing } from "@zodezidez/core/util/missing"
import { expandHome } from "@zodezidez/core/util/path"
import { InvalidError } from "@zodezidez/core/v1/config/error"

export type Variables = Readonly<Record<string, string>>

export type Input = {
  readonly text: string
  /** Asked before the process environment. */
  readonly env?: Variables | undefined
} & (
  | { readonly type: "path"; readonly path: string }
  | { readonly type: "virtual"; readonly dir: string; readonly source: string }
)

/** What errors call the text. */
export const source = (input: Input) => (input.type === "path" ? input.path : input.source)

/** Where relative paths begin. */
export const dir = (input: Input) => (input.type === "path" ? dirname(input.path) : input.dir)

export interface Expanded {
  readonly text: string
  readonly written: string
  /** The place in `written` that an offset of `text` comes from. */
  readonly origin: (offset: number) => number
}

export const substitute = async (input: Input) => (await expand(input)).text

export const expand = async (input: Input): Promise<Expanded> => {
  const written: Expanded = { text: input.text, written: input.text, origin: (offset) => offset }
  const named = replace(
    written,
    references(written, "env").map((reference) => ({ ...reference, value: variable(reference.name, input.env) })),
  )
  const files: Array<Replacement> = []
  for (const reference of references(named, "file")) {
    if (!isCommentedOut(named.text, reference.start)) {
      files.push({ ...reference, value: await content(input, named, reference) })
    }
  }
  return replace(named, files)
}

interface Reference {
  readonly start: number
  readonly end: number
  readonly name: string
}

interface Replacement extends Reference {
  readonly value: string
}

/** A text that only begins like a reference must not take the rest of the document for a name. */
const patterns = { env: /\{env:([^}"\n]+)\}/g, file: /\{file:([^}\n]+)\}/g }

const references = ({ text }: Expanded, kind: keyof typeof patterns): Array<Reference> =>
  Array.from(text.matchAll(patterns[kind]), (match) => ({
    start: match.index,
    end: match.index + match[0].length,
    name: match[1]!,
  }))

const variable = (name: string, variables: Variables = {}) => own(variables, name) ?? process.env[name] ?? ""

const isCommentedOut = (text: string, offset: number) =>
  text
    .slice(text.lastIndexOf("\n", offset) + 1, offset)
    .trimStart()
    .startsWith("//")

/** A file's text, fit for the inside of a JSON string. */
const content = async (input: Input, { written, origin }: Expanded, { start, end, name }: Reference) => {
  const locate = (path: string) => resolve(dir(input), expandHome(path, homedir()))
  try {
    return JSON.stringify((await readFile(locate(name), "utf8")).trim()).slice(1, -1)
  } catch (cause) {
    // The name may have come out of a variable.
    const token = written.slice(origin(start), origin(end))
    const detail = isMissing(cause) ? ` ${locate(token.slice("{file:".length, -1))} does not exist` : ""
    throw new InvalidError({ path: source(input), message: `bad file reference: "${token}"${detail}` }, { cause })
  }
}

const replace = (document: Expanded, replacements: ReadonlyArray<Replacement>): Expanded => {
  if (replacements.length === 0) return document
  const inserted: Array<Replacement & { readonly from: number; readonly to: number }> = []
  let text = ""
  let read = 0
  for (const replacement of replacements) {
    text += document.text.slice(read, replacement.start)
    inserted.push({ ...replacement, from: text.length, to: text.length + replacement.value.length })
    text += replacement.value
    read = replacement.end
  }
  const origin = (offset: number) => {
    const last = inserted.findLast(({ from }) => from <= offset)
    if (!last) return document.origin(offset)
    return document.origin(offset < last.to ? last.start : last.end + offset - last.to)
  }
  return { text: text + document.text.slice(read), written: document.written, origin }
}
