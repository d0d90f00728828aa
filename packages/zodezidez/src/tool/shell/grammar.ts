// The parsers for command lines. The grammar of a language is loaded when its first command is read, and then kept.
import { resolve } from "@zodezidez/core/util/module"
import type { Node, Parser } from "web-tree-sitter"

export type Language = "bash" | "powershell"

const parsers = new Map<Language, Promise<Parser | undefined>>()
let runtime: Promise<typeof import("web-tree-sitter")> | undefined

const loadRuntime = async () => {
  const module = await import("web-tree-sitter")
  await module.Parser.init()
  return module
}

const load = async (language: Language) => {
  const file = resolve(`tree-sitter-${language}/tree-sitter-${language}.wasm`, import.meta.dirname)
  if (!file) return undefined
  runtime ??= loadRuntime()
  const { Language, Parser } = await runtime
  return new Parser().setLanguage(await Language.load(file))
}

const parserOf = (language: Language) => {
  const known = parsers.get(language)
  if (known) return known
  const loading = load(language)
  parsers.set(language, loading)
  return loading
}

/** What `read` finds in the syntax tree of a text, or undefined where this server came without the grammar. */
export const parse = async <A>(text: string, language: Language, read: (root: Node) => A): Promise<A | undefined> => {
  const parser = await parserOf(language)
  if (!parser) return undefined
  const tree = parser.parse(text)
  if (!tree) throw new Error("Failed to parse command")
  try {
    return read(tree.rootNode)
  } finally {
    tree.delete()
  }
}
