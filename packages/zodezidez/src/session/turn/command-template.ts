// Fills in the template of a slash command. What is filled in stays text: it makes no new placeholder, and no new shell
// command.
import { SHELL_REGEX } from "../../config/markdown.ts"

const argsRegex = /\[Image\s+\d+\]|"[^"]*"|'[^']*'|[^\s"']+/gi
const quoteTrimRegex = /^["']|["']$/g
const placeholderRegex = /\$(?:(\d+)|ARGUMENTS)/g

/** Quotes hold an argument together, and are no part of it. */
export const parseArguments = (text: string): ReadonlyArray<string> =>
  (text.match(argsRegex) ?? []).map((argument) => argument.replace(quoteTrimRegex, ""))

export type Piece = { readonly text: string } | { readonly shell: string }

/** The pieces of a template with the user's arguments in their places. Those of a literal template are all text. */
export const expand = (template: string, given: string, isLiteral: boolean): ReadonlyArray<Piece> => {
  const placeholders = [...template.matchAll(placeholderRegex)]
  const args = parseArguments(given)
  const last = Math.max(...placeholders.map(([, number = 0]) => Number(number)))
  const fill = (text: string) =>
    text.replace(placeholderRegex, (_, number?: string) => {
      if (number === undefined) return given
      const index = Number(number) - 1
      // The last placeholder takes what is left.
      return (index === last - 1 ? args.slice(Math.max(index, 0)).join(" ") : args[index]) ?? ""
    })

  const pieces: Array<Piece> = []
  let end = 0
  for (const { 0: span, 1: command = "", index } of isLiteral ? [] : template.matchAll(SHELL_REGEX)) {
    pieces.push({ text: fill(template.slice(end, index)) }, { shell: fill(command) })
    end = index + span.length
  }
  pieces.push({ text: fill(template.slice(end)) })
  if (placeholders.length === 0 && given.trim()) pieces.push({ text: `\n\n${given}` })
  return pieces
}
