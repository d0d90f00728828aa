// Tells whether a text is made only of listed syntax, which the grammar reads as the shell does. Anything else may hide a
// command: the shell finds one where the grammar sees a comment or a text.
import type { Node } from "web-tree-sitter"
import type { Kind } from "./id.ts"
import { cmd, posix } from "./posix-syntax.ts"
import { powershell } from "./powershell-syntax.ts"
import { marks, type Syntax } from "./syntax.ts"

const languages: Readonly<Record<Kind, Syntax>> = { bash: posix, cmd, pwsh: powershell, powershell }

/** In quotes, the grammar counts the blanks before an expansion as part of it. */
const startOf = ({ startIndex, endIndex }: Node, source: string) => {
  let start = startIndex
  while (start < endIndex && /\s/.test(source[start]!)) start++
  return start
}

/** The source of a node with marks in place of its parts. */
const formOf = (node: Node, source: string) => {
  // The grammar leaves out what stands around the whole.
  let at = node.parent ? startOf(node, source) : 0
  let form = ""
  for (const part of node.namedChildren) {
    form += source.slice(at, startOf(part, source)) + (marks[part.type] ?? "•")
    at = part.endIndex
  }
  return form + source.slice(at, node.parent ? node.endIndex : undefined)
}

export const isKnown = (root: Node, source: string, kind: Kind): boolean => {
  const { words, forms, checks } = languages[kind]
  const pending = [root]
  for (const node of pending) {
    const accepts = words[node.type]
    if (accepts) {
      const [start, end] = [startOf(node, source), node.endIndex]
      if (!accepts(source.slice(start, end), source[start - 1] ?? "", source[end] ?? "")) return false
    } else {
      if (!forms[node.type]?.test(formOf(node, source))) return false
      if (checks?.[node.type]?.(node, source) === false) return false
      pending.push(...node.namedChildren)
    }
  }
  return true
}
