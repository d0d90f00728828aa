// Finds what looks like a command with a path from the root or the home folder. It knows hardly any syntax, and is for the
// texts in which the grammar makes errors: their trees lack whole commands.
import { type Command, findProgram, unquotePosix } from "./command.ts"

/** Here-documents are no commands. One counts only when its end is there: "<<" may be arithmetic as well. */
const withoutDocuments = (text: string) => {
  const lines = text.split("\n")
  const lastRows = new Map(lines.map((line, row) => [line.trim(), row]))
  const ends: Array<string> = []
  const isOutside = (line: string, row: number) => {
    if (ends.length > 0) {
      if (line.trim() === ends[0]) ends.shift()
      return false
    }
    const names = [...line.matchAll(/(?<!<)<<-?[ \t]*(["'\\]?)(\w+)\1/g)].map((found) => found[2]!)
    ends.push(...names.filter((name) => lastRows.get(name)! > row))
    return true
  }
  return lines.filter(isOutside).join("\n")
}

const IGNORED = /(?<!\S)#[^\n]*|[&\d]?[<>]{1,3}[&|]?[ \t]*[^\s;&|()<>]+/
const WORD = /(?:[^\s;&|()`<>"'\\]+|\\.|'[^']*'|"[^"\\]*(?:\\.[^"\\]*)*")+/
const SEPARATOR = /[;&|()`\n]/
/** Comments and redirections, words with their quotes, and what stands between commands. */
const TOKENS = new RegExp(`(${IGNORED.source})|(${WORD.source})|${SEPARATOR.source}`, "gs")

/** The words of each command. What is quoted is no command of this shell, unless it stands in "$(...)". */
const split = (text: string): ReadonlyArray<ReadonlyArray<string>> => {
  const commands: Array<Array<string>> = [[]]
  const quoted: Array<string> = []
  for (const [, ignored, word] of text.matchAll(TOKENS)) {
    if (word) commands.at(-1)!.push(word)
    else if (!ignored) commands.push([])
    if (word?.includes('"') && /\$\(|`/.test(word)) quoted.push(word.replaceAll('"', " "))
  }
  return [...commands, ...quoted.flatMap(split)]
}

/** An apostrophe too many turns the inside of quotes out, and then they tell nothing. */
const withPairs = (text: string) => (/["']/.test(text.replace(TOKENS, "")) ? text.replaceAll(/["']/g, " ") : text)

/** What may stand in front of a command. */
const LEADING = /^(?:[{!]|if|then|elif|else|while|until|do|\w+\+?=.*)$/s

const isRooted = (word: string) => /^["']?[~/]/.test(word)

export const lookAlikes = (text: string): ReadonlyArray<Command> =>
  split(withPairs(withoutDocuments(text).replaceAll("\\\n", " "))).flatMap((all) => {
    const words = all.slice(all.findIndex((word) => !LEADING.test(word)))
    const { at } = findProgram(words.map(unquotePosix))
    const [name = "", ...rest] = words.slice(at)
    if (!rest.some(isRooted)) return []
    // It may run anywhere, so other paths tell nothing.
    const args = rest.map((word) => ({ type: "word", text: word.startsWith("-") || isRooted(word) ? word : "." }))
    const parts = [{ type: "command_name", text: name }, ...args]
    return [{ name: unquotePosix(name), parts, args, text: all.join(" "), moves: false, assignments: [] }]
  })
