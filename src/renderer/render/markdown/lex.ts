/** Turns markdown into tokens, never into HTML. A text that grows is read again only from its last blocks on. */
import { Marked, type MarkedToken, type Token } from "marked"

/** Deeper nesting is no writing, and drawing it would overflow the stack. */
const MAX_DEPTH = 64
/** Later text can still change the last block, and join it to the one before (a list that goes on). */
const OPEN_BLOCKS = 2
/** Also inside quotes and list items. */
const LINK_DEFINITION = /^[ \t>*+\d.)-]*\[[^\]]{1,999}\]:/m

/** Code in a list, up to the end of its fence or of the text. */
const LISTED_CODE = /^([ \t>*+\d.)-]+)(`{3,}|~{3,})[^`\n]*(?=\n)[\s\S]*?(?:\n[ \t>]*\2|(?![\s\S]))/gm
/** Stands for a tab, and in no text. */
const TAB_MARK = "\uFDD0"

const marked = new Marked({ gfm: true, breaks: true })

/** No extension is installed, so every token is of one of the lexer's own kinds. */
export const ownTokens = (tokens: readonly Token[] = []) => tokens as readonly MarkedToken[]

export function lexMarkdown(text: string): readonly MarkedToken[] {
  try {
    const tokens = readTokens(text)
    if (fitsDepth(tokens, MAX_DEPTH)) return [...tokens]
  } catch {
    // Thousands of nested quotes overflow the lexer's stack. Such a text shows plain.
  }
  return [{ type: "text", raw: text, text }]
}

/** The lexer makes blanks of the tabs of an inner list, also of those that belong to code. */
function readTokens(text: string): readonly MarkedToken[] {
  const marks = text.replace(LISTED_CODE, (code, before: string) => {
    const indent = before.replace(/[^\t>]/g, " ")
    const keepTabs = (line: string) => indent + line.slice(indent.length).replaceAll("\t", TAB_MARK)
    const lines = code.split("\n")
    return lines.map((line) => (line.startsWith(indent) ? keepTabs(line) : line)).join("\n")
  })
  const tokens = ownTokens(marked.lexer(marks))
  return marks === text ? tokens : JSON.parse(JSON.stringify(tokens).replaceAll(TAB_MARK, "\\t"))
}

/** The tokens of `text`, in which blocks whose source did not change are the objects of `previous`. */
export function relexMarkdown(text: string, previous: readonly MarkedToken[]): readonly MarkedToken[] {
  // A link definition changes blocks anywhere in the text, so there the tokens themselves are compared.
  if (LINK_DEFINITION.test(text) || previous.some((token) => token.type === "def")) {
    return reuse(lexMarkdown(text), previous, (token) => (token.raw.includes("[") ? JSON.stringify(token) : token.raw))
  }
  const closed = closedBlocks(text, previous)
  const rest = text.slice(closed.reduce((length, token) => length + token.raw.length, 0))
  return reuse([...closed, ...lexMarkdown(rest)], previous, (token) => token.raw)
}

/** The leading blocks that still stand at the start of the text and that nothing after them can change. */
function closedBlocks(text: string, previous: readonly MarkedToken[]): readonly MarkedToken[] {
  const starts: number[] = []
  let offset = 0
  for (const [index, token] of previous.entries()) {
    if (!text.startsWith(token.raw, offset)) break
    offset += token.raw.length
    if (token.type !== "space") starts.push(index)
  }
  return previous.slice(0, starts.at(-OPEN_BLOCKS) ?? 0)
}

function reuse(tokens: readonly MarkedToken[], previous: readonly MarkedToken[], source: (token: Token) => string) {
  return tokens.map((token, index) => {
    const old = previous[index]
    return old?.type === token.type && source(old) === source(token) ? old : token
  })
}

function fitsDepth(tokens: readonly MarkedToken[], depth: number): boolean {
  return tokens.every((token) => depth > 0 && fitsDepth(ownTokens(childrenOf(token)), depth - 1))
}

function childrenOf(token: MarkedToken): readonly Token[] | undefined {
  if (token.type === "list") return token.items
  if (token.type === "table") return [token.header, ...token.rows].flat().flatMap((cell) => cell.tokens)
  return "tokens" in token ? token.tokens : undefined
}
