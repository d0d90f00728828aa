// What the user has allowed until the instance ends. What the user is promised, what is kept and what the next question
// is looked up by are the same words.
import type { Rule } from "@zodezidez/schema/v1/permission"
import { evaluate } from "./rules.ts"

/** For questions whose patterns say more than the rules that an answer makes of them: "CI=1 npm test" and "npm test *". */
export interface Lasting {
  /** The rule that allows each pattern. One without a rule is allowed only as part of the whole. */
  readonly rules: ReadonlyMap<string, string>
  /** What is asked about, word for word, and where it is done. */
  readonly whole: readonly [text: string, place: string]
}

export interface Question {
  readonly permission: string
  readonly patterns: ReadonlyArray<string>
  /** The rules that the user can allow for good. */
  readonly always: ReadonlyArray<string>
  readonly lasting?: Lasting | undefined
}

/** What an answer for good is for besides the rules, where these leave something out. */
export const wholeOf = ({ patterns, lasting }: Question) =>
  lasting && patterns.some((pattern) => !lasting.rules.has(pattern)) ? lasting.whole : undefined

export class Answers {
  readonly #rules: Array<Rule> = []
  readonly #wholes = new Set<string>()

  keep(question: Question) {
    const { permission, always } = question
    const whole = wholeOf(question)
    this.#rules.push(...always.map((pattern) => ({ permission, pattern, action: "allow" as const })))
    if (whole) this.#wholes.add(JSON.stringify(whole))
  }

  allow({ permission, lasting }: Pick<Question, "permission" | "lasting">, pattern: string) {
    if (lasting && this.#wholes.has(JSON.stringify(lasting.whole))) return true
    const rule = lasting ? lasting.rules.get(pattern) : pattern
    return rule !== undefined && evaluate(permission, rule, this.#rules).action === "allow"
  }
}
