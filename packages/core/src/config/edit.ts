// Changes values of a configuration text and leaves the rest as its author wrote it: comments, layout, and the
// references that stand for secrets.
import { applyEdits, createScanner, type Edit, type Node, parseTree } from "jsonc-parser"
import { isPlainObject } from "../util/merge.ts"

type Keys = ReadonlyArray<string>

/** Applies a patch leaf by leaf: an object in it changes only the keys that it has, and `undefined` removes a key. */
export const patchJsonc = (text: string, patch: unknown, path: Keys = []): string =>
  isPlainObject(patch)
    ? Object.entries(patch).reduce((result, [key, value]) => patchJsonc(result, value, [...path, key]), text)
    : setValue(text, path, patch)

/** Sets the value at a path of keys, creating the objects on the way; `undefined` removes the key. */
export const setValue = (text: string, path: Keys, value: unknown): string =>
  applyEdits(text, edits({ text, outline: outline(text) }, path, value))

/** A reference may stand where a value belongs. While the text is read, a number of the same length takes its place. */
const outline = (text: string) => text.replace(/\{(?:env|file):[^}]+\}/g, (reference) => "1".repeat(reference.length))

interface Source {
  readonly text: string
  readonly outline: string
}

const edits = (source: Source, path: Keys, value: unknown): Array<Edit> => {
  let node = parseTree(source.outline, [], { allowTrailingComma: true })
  for (const [index, key] of path.entries()) {
    const inner = nest(path.slice(index + 1), value)
    if (node?.type !== "object") {
      return value === undefined ? [] : [replacement(source, node, { [key]: inner })]
    }
    // Of keys that are there twice, the last one counts.
    const property: Node | undefined = node.children!.findLast((child) => child.children![0]!.value === key)
    if (!property) return value === undefined ? [] : insertion(source, node, key, inner)
    if (value === undefined && index === path.length - 1) return removal(source, node.children!, property)
    node = property.children![1]
  }
  return [replacement(source, node, value)]
}

const nest = (path: Keys, value: unknown) => path.reduceRight((inner, key) => ({ [key]: inner }), value)

const replacement = ({ text }: Source, node: Node | undefined, value: unknown): Edit => {
  const { offset, length } = node ?? { offset: text.length, length: 0 }
  return { offset, length, content: print(text, value, indentation(text, offset)) }
}

const insertion = ({ text, outline }: Source, object: Node, key: string, value: unknown): Array<Edit> => {
  const property = (indent: string) => `${JSON.stringify(key)}: ${print(text, value, indent)}`
  const newline = lineEnd(text)
  const last = object.children!.at(-1)
  if (!last) {
    const end = object.offset + object.length - 1
    const offset = text.slice(0, end).trimEnd().length
    const indent = indentation(text, object.offset)
    const content = `${newline}${indent}  ${property(`${indent}  `)}${newline}${indent}`
    return [{ offset, length: end - offset, content }]
  }
  const offset = endOf(last)
  if (!beginsLine(text, last.offset)) {
    return [{ offset, length: 0, content: `, ${JSON.stringify(key)}: ${JSON.stringify(value)}` }]
  }
  const indent = indentation(text, last.offset)
  const { comma, end } = restOfLine(outline, offset)
  const content = `${newline}${indent}${property(indent)}`
  return comma === undefined
    ? [
        { offset, length: 0, content: "," },
        { offset: end, length: 0, content },
      ]
    : [{ offset: end, length: 0, content: `${content},` }]
}

/** Takes the comment beside the property with it, and one comma: the one after it or, without that, the one before. */
const removal = ({ text, outline }: Source, siblings: ReadonlyArray<Node>, property: Node): Array<Edit> => {
  const index = siblings.indexOf(property)
  const [previous, next] = [siblings[index - 1], siblings[index + 1]]
  const { end } = restOfLine(outline, endOf(property))
  const newline = /^[ \t]*\r?\n/.exec(text.slice(end))?.[0]
  const [from, to] =
    beginsLine(text, property.offset) && newline !== undefined
      ? [lineStart(text, property.offset), end + newline.length]
      : [property.offset, next?.offset ?? endOf(property)]
  const comma = commaAfter(outline, property) ?? (previous && commaAfter(outline, previous))
  const isOutside = comma !== undefined && (comma < from || comma >= to)
  return [range(from, to), ...(isOutside ? [range(comma, comma + 1)] : [])]
}

/** Some authors put it on the next line. */
const commaAfter = (outline: string, node: Node) => {
  const scanner = createScanner(outline, true)
  scanner.setPosition(endOf(node))
  scanner.scan()
  const offset = scanner.getTokenOffset()
  return outline[offset] === "," ? offset : undefined
}

const range = (offset: number, end: number): Edit => ({ offset, length: end - offset, content: "" })
const endOf = (node: Node) => node.offset + node.length
const lineEnd = (text: string) => (text.includes("\r\n") ? "\r\n" : "\n")
const lineStart = (text: string, offset: number) => text.lastIndexOf("\n", offset - 1) + 1
const beginsLine = (text: string, offset: number) => text.slice(lineStart(text, offset), offset).trim() === ""
const indentation = (text: string, offset: number) => /^[ \t]*/.exec(text.slice(lineStart(text, offset), offset))![0]

const print = (text: string, value: unknown, indent: string) =>
  JSON.stringify(value, null, 2).replaceAll("\n", lineEnd(text) + indent)

const besides = /[ \t]*(?:(,)|\/\/[^\r\n]*|\/\*.*?\*\/)/sy

/** What belongs to a value on its line: the comma after it, and comments. */
const restOfLine = (outline: string, offset: number) => {
  let comma: number | undefined
  let end = offset
  for (;;) {
    besides.lastIndex = end
    const match = besides.exec(outline)
    if (!match || (match[1] && comma !== undefined)) return { comma, end }
    end += match[0].length
    if (match[1]) comma = end - 1
  }
}
