// Changes values of a configuration text and leaves the rest as its author wrote it: comments, layout, and the
// references that stand for secrets.
import { applyEdits, createScanner, type Edit, type Node, parse, parseTree } from "jsonc-parser"
import { isPlainObject } from "../util/merge.ts"

type Keys = ReadonlyArray<string>

/** Applies a patch leaf by leaf: an object in it changes only the keys that it has, and `undefined` removes a key. */
export const patchJsonc = (text: string, patch: unknown, path: Keys = []): string =>
  isPlainObject(patch)
    ? Object.entries(patch).reduce((result, [key, value]) => patchJsonc(result, value, [...path, key]), text)
    : setValue(text, path, patch)

/**
 * Sets the value at a path of keys, creating the objects on the way; `undefined` removes the key. In a list only the
 * items that differ are touched.
 */
export const setValue = (text: string, path: Keys, value: unknown): string => {
  const edited = applyEdits(text, edits({ text, outline: outline(text) }, path, value))
  // A list changes by one item at a time, until there is nothing left to change.
  return Array.isArray(value) && edited !== text ? setValue(edited, path, value) : edited
}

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
    if (!property) return value === undefined ? [] : insertion(source, node, node.children!.at(-1), inner, key)
    if (value === undefined && index === path.length - 1) return removal(source, node.children!, property)
    node = property.children![1]
  }
  return node?.type === "array" && Array.isArray(value)
    ? itemEdits(source, node, value)
    : [replacement(source, node, value)]
}

/** The next step from the list in the text to the wanted one. */
const itemEdits = (source: Source, list: Node, wanted: ReadonlyArray<unknown>): Array<Edit> => {
  const items = list.children!
  const before = items.map((item) => JSON.stringify([written(source, item)]))
  const after = wanted.map((item) => JSON.stringify([item]))
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let kept = 0
  while (kept < shorter - start && before.at(-1 - kept) === after.at(-1 - kept)) kept++

  const [old, ...others] = before.slice(start, before.length - kept)
  const [next, ...later] = after.slice(start, after.length - kept)
  if (old === next) return []
  if (old !== undefined && (next === undefined || others.includes(next))) return removal(source, items, items[start]!)
  if (old === undefined || later.includes(old)) return insertion(source, list, items[start - 1], wanted[start])
  return [replacement(source, items[start], wanted[start])]
}

/** As the configuration's readers see it: a reference in place of a value is a text. */
const written = ({ text, outline }: Source, { offset, length }: Node): unknown => {
  const item = text.slice(offset, offset + length)
  return item.startsWith("{") && !outline.startsWith("{", offset) ? item : parse(item)
}

const nest = (path: Keys, value: unknown) => path.reduceRight((inner, key) => ({ [key]: inner }), value)

const replacement = ({ text }: Source, node: Node | undefined, value: unknown): Edit => {
  const { offset, length } = node ?? { offset: text.length, length: 0 }
  return { offset, length, content: print(text, value, indentation(text, offset)) }
}

/** Puts a property, or without a key an item, behind the previous one or first. */
const insertion = (
  { text, outline }: Source,
  parent: Node,
  previous: Node | undefined,
  value: unknown,
  key?: string,
): Array<Edit> => {
  const name = key === undefined ? "" : `${JSON.stringify(key)}: `
  const newline = lineEnd(text)
  const [first] = parent.children!
  if (!first) {
    const end = endOf(parent) - 1
    const offset = text.slice(0, end).trimEnd().length
    const indent = indentation(text, parent.offset)
    const inner = indent + indentStep(text)
    const content = `${newline}${inner}${name}${print(text, value, inner)}${newline}${indent}`
    return [{ offset, length: end - offset, content }]
  }
  const neighbour = previous ?? first
  const indent = indentation(text, neighbour.offset)
  const isOnOwnLine = beginsLine(text, neighbour.offset)
  const content = isOnOwnLine
    ? `${newline}${indent}${name}${print(text, value, indent)}`
    : `${name}${JSON.stringify(value)}`
  if (!previous) {
    // Above the comments of the item that was first.
    return isOnOwnLine
      ? [{ offset: restOfLine(outline, parent.offset + 1).end, length: 0, content: `${content},` }]
      : [{ offset: first.offset, length: 0, content: `${content}, ` }]
  }
  const offset = endOf(previous)
  if (!isOnOwnLine) return [{ offset, length: 0, content: `, ${content}` }]
  const { comma, end } = restOfLine(outline, offset)
  return comma === undefined
    ? [
        { offset, length: 0, content: "," },
        { offset: end, length: 0, content },
      ]
    : [{ offset: end, length: 0, content: `${content},` }]
}

/** Takes the comment beside the node with it, and one comma: the one after it or, without that, the one before. */
const removal = ({ text, outline }: Source, siblings: ReadonlyArray<Node>, node: Node): Array<Edit> => {
  const index = siblings.indexOf(node)
  const [previous, next] = [siblings[index - 1], siblings[index + 1]]
  const { end } = restOfLine(outline, endOf(node))
  const newline = /^[ \t]*\r?\n/.exec(text.slice(end))?.[0]
  const ownComma = commaAfter(outline, node)
  const isBeforeNext =
    next !== undefined && ownComma !== undefined && !text.slice(node.offset, next.offset).includes("\n")
  const [from, to] =
    beginsLine(text, node.offset) && newline !== undefined
      ? [lineStart(text, node.offset), end + newline.length]
      : isBeforeNext
        ? [node.offset, ownComma + 1 + /^[ \t]*/.exec(text.slice(ownComma + 1))![0].length]
        : [text.slice(0, node.offset).replace(/[ \t]+$/, "").length, end]
  const comma = ownComma ?? (previous && commaAfter(outline, previous))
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

/** By how much a text is indented from one level to the next: as its first property that stands on a line of its own. */
export const indentStep = (text: string) => /^[ \t]+(?=")/m.exec(text)?.[0] ?? "  "

const print = (text: string, value: unknown, indent: string) =>
  JSON.stringify(value, null, indentStep(text)).replaceAll("\n", lineEnd(text) + indent)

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
