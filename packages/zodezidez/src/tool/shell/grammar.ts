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

/** Blanks and continued lines, and then the end of the line. */
const LINE_END = /^(?:[^\S\n]|\\\r?\n)*[\n#]/

const spaced = ["command", "declaration_command", "unset_command", "redirected_statement", "file_redirect"]

/**
 * Where commands end that the grammar of bash reads on in the next line: it may take that for more words of a command at
 * the end of a pipeline, or of a redirection. Such a word can be an "else" as well, so only the first end in each is sure.
 */
const overlookedEnds = (root: Node, text: string) =>
  root.descendantsOfType(spaced).flatMap(({ children }) => {
    const words = children.filter(({ type }) => type !== "comment")
    const isLast = ({ endIndex }: Node, index: number) => {
      const next = words[index + 1]
      // A word such as "\rm" takes in the line break before it.
      return next !== undefined && LINE_END.test(text.slice(endIndex, next.startIndex + 1))
    }
    return words.find(isLast)?.endIndex ?? []
  })

/** Any text that a shell can run needs two. */
const MAX_READINGS = 5

/** What `read` finds in the syntax tree of a text, or undefined where this server came without the grammar. */
export const parse = async <A>(text: string, language: Language, read: (root: Node) => A): Promise<A | undefined> => {
  const parser = await parserOf(language)
  if (!parser) return undefined
  /** What the grammar sees. The trees take the texts of their nodes from here, too. */
  let shown = text
  for (let readings = 1; ; readings++) {
    const tree = parser.parse((index) => shown.slice(index))
    if (!tree) throw new Error("Failed to parse command")
    try {
      const ends = language === "bash" && readings < MAX_READINGS ? overlookedEnds(tree.rootNode, text) : []
      if (ends.length === 0) {
        shown = text
        return read(tree.rootNode)
      }
      // This takes the place of the blank or line break behind the last word, so all words stay whole and where they are.
      const chars = shown.split("")
      for (const end of ends) chars[end] = ";"
      shown = chars.join("")
    } finally {
      tree.delete()
    }
  }
}
