// How the syntax of a shell is listed, so that a text made of anything else can be told from one that is understood.
import type { Node } from "web-tree-sitter"

export interface Syntax {
  /** Judges the text of a node that is looked at as a whole, by the characters before and after it too. */
  readonly words: Readonly<Record<string, (text: string, before: string, after: string) => boolean>>
  /** What stands between the parts of a node, as in "• && •". The parts are judged by themselves. */
  readonly forms: Readonly<Record<string, RegExp>>
  /** Judge nodes of a known form by more than that. */
  readonly checks?: Readonly<Record<string, (node: Node, source: string) => boolean>>
}

/** What stands for a part in a form; any other is "•". */
export const marks: Readonly<Record<string, string>> = {
  comment: "#",
  file_redirect: ">",
  heredoc_redirect: ">",
  herestring_redirect: ">",
  subshell: "(",
}

/** A continued line joins what stands before and after it, unless there is a blank as well. */
const shorthands = {
  BLANK: String.raw`(?:\\\n)*[ \t](?:[ \t]|\\\n)*`,
  AROUND: String.raw`(?:[ \t\n#]|\\\n)*`,
  STATEMENTS: String.raw`[ \t\n#;&•(]*`,
}

export const forms = (patterns: Readonly<Record<string, string>>): Syntax["forms"] =>
  Object.fromEntries(
    Object.entries(patterns).map(([type, pattern]) => {
      const spelled = pattern.replace(/[A-Z]{5,}/g, (name) => shorthands[name as keyof typeof shorthands])
      return [type, new RegExp(`^(?:${spelled})$`)]
    }),
  )

export const matches = (pattern: RegExp) => (text: string) => pattern.test(text)

/** A pattern for what isn't listed is tried instead of one for what is: that would overflow the stack on a long text. */
export const lacks = (others: RegExp) => (text: string) => !others.test(text.replace(/\\[ -~]/g, ""))
