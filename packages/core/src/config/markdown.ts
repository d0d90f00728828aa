// Markdown files with settings: a YAML block between two "---" lines opens the file, and the text follows.
import { parse as parseYaml } from "yaml"
import * as Bom from "../util/bom.ts"
import { isPlainObject } from "../util/merge.ts"

export interface Document {
  /** The settings; empty when the text has none. */
  readonly data: Readonly<Record<string, unknown>>
  readonly content: string
}

const block = /^---[ \t]*\r?\n(?:(.*?)\r?\n)?---[ \t]*(?:\r?\n|$)/s

const read = (text: string): Document => {
  const match = block.exec(text)
  const data: unknown = match && (parseYaml(match[1] ?? "", { logLevel: "error" }) ?? {})
  // Plain text between two "---" lines is no front matter.
  return match && isPlainObject(data) ? { data, content: text.slice(match[0].length) } : { data: {}, content: text }
}

/** Reads a text, a second time with `sanitize` when its settings are not valid YAML. Throws what YAML says then. */
export const parse = (written: string): Document => {
  const { text } = Bom.split(written)
  try {
    return read(text)
  } catch {
    return read(sanitize(text))
  }
}

export const parseOption = (text: string): Document | undefined => {
  try {
    return parse(text)
  } catch {
    return undefined
  }
}

/** People write `description: Use when: reviewing`, which YAML refuses. Such values become literal blocks. */
export const sanitize = (text: string) => {
  const match = /^(---\r?\n)(.*?)\r?\n---/s.exec(text)
  if (!match) return text
  const [, opening, settings] = match as unknown as [string, string, string]
  const lines = settings.split(/\r?\n/).map(sanitizeLine)
  return opening + lines.join("\n") + text.slice(opening.length + settings.length)
}

const sanitizeLine = (line: string) => {
  const [, key, written] = /^([A-Za-z_]\w*)\s*:(.*)$/.exec(line) ?? []
  const value = written?.trim()
  return value?.includes(":") && !/^["']/.test(value) ? `${key}: |-\n  ${value}` : line
}
