// The shells' own commands that take some of their words for more than text: for the name of a variable, whose index may
// run commands, or for something to compute. The words of other programs are theirs alone.
import type { Node } from "web-tree-sitter"

type Words = ReadonlyArray<Pick<Node, "type" | "text" | "namedChildren">>

/** Whether the shell can make only one word of it: no value is split, and no file takes the place of a pattern. */
const isOneWord = ({ type, text, namedChildren }: Words[number]): boolean => {
  if (type === "concatenation") return namedChildren.every(isOneWord)
  if (type === "string") return !text.includes("$@")
  if (type === "word") return !/[*?[\]{}]/.test(text)
  return ["raw_string", "ansi_c_string", "number", "test_operator"].includes(type) || /^\$[?#$!]$/.test(text)
}

/** A comparison of texts, or a question about one of them or about a file. */
const isPlainTest = (words: Words) =>
  words.every(isOneWord) &&
  /^(?:! )?(?:-[defhnrswxzL] •|• (?:==?|!=) •|•)$/.test(
    words.map(({ text }) => (/^(?:!=?|==?|-[defhnrswxzL])$/.test(text) ? text : "•")).join(" "),
  )

const isNumber = ({ text }: Words[number]) => /^(?:-?\d+|\$[?#$!])$/.test(text)
const isPlainName = ({ text }: Words[number]) => /^(?:-r|\w+)$/.test(text)

/** Whether a format is for texts and computes nothing, and can't be an option that names a variable. */
const isPlainFormat = (format: Words[number] | undefined) => {
  if (!format || !["raw_string", "string", "word"].includes(format.type) || !isOneWord(format)) return false
  const { type, text } = format
  if (type !== "raw_string" && /[$`]/.test(text)) return false
  return !(type === "word" ? /^[-\\]/ : /^.-/).test(text) && !text.replace(/%%|%-?\d*[bs]/g, "").includes("%")
}

const numeric = "break continue exit float getopts integer let logout mapfile print readarray return shift vared wait"

/** What is known to be no more than text to them. */
const known: ReadonlyMap<string, (words: Words) => boolean> = new Map([
  ...numeric.split(" ").map((name) => [name, (words: Words) => words.every(isNumber)] as const),
  ["printf", ([format]) => isPlainFormat(format)],
  ["read", (words) => words.every(isPlainName)],
  ["test", isPlainTest],
])

const wordsOf = ({ namedChildren }: Node, name: Node | null) =>
  namedChildren.filter(({ id, type }) => id !== name?.id && !/_redirect$|^variable_assignment$/.test(type))

export const isPlainCommand = (command: Node) => {
  const name = command.childForFieldName("name")
  return known.get(name?.text ?? "")?.(wordsOf(command, name)) ?? true
}

const hasMoreWords = ({ type, namedChildren }: Node) => {
  const parts = namedChildren.filter((part) => part.type !== "file_descriptor")
  if (type === "file_redirect") return parts.length > 1
  return !parts.every((part) => /^heredoc_|_redirect$|^(?:command|list|pipeline)$/.test(part.type))
}

/** The grammar counts words of the command that stand behind a redirection as part of that. */
export const isPlainStatement = ({ namedChildren }: Node) => {
  const redirects = namedChildren.filter(({ type }) => /^(?:file|heredoc)_redirect$/.test(type))
  if (!redirects.some(hasMoreWords)) return true
  const [body] = namedChildren
  return body?.type === "command" && !known.has(body.childForFieldName("name")?.text ?? "")
}

const operands = (node: Node): Words =>
  /^(?:unary|binary)_expression$/.test(node.type) ? node.namedChildren.flatMap(operands) : [node]

/** "[[" splits no values. The form of the comparison is judged already. */
export const isPlainTestCommand = (command: Node) =>
  command.text.startsWith("[[") || command.namedChildren.flatMap(operands).every(isOneWord)

/** With "-i", a value is computed. A name in quotes may have an index. */
export const isPlainDeclaration = ({ namedChildren }: Node) =>
  namedChildren.every(
    ({ type, text }) => /^variable_(?:assignment|name)$/.test(type) || /^(?:-[fgprvx]+|["']\w+=.*)$/s.test(text),
  )

export const isPlainUnset = ({ namedChildren }: Node) =>
  namedChildren.every(({ type, text }) => type === "variable_name" || /^-[fv]$/.test(text))
