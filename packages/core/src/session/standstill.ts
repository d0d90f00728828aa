// Judges whether the steps of a turn still get anywhere. Some models repeat themselves without end, each time at the user's
// cost. Only what they call and what comes of it counts: their words are always new.
import { isRecord } from "@zodezidez/llm/utils/record"
import * as Hash from "../util/hash.ts"

/** A call of a tool, as marks to compare. */
export interface Call {
  /** The tool and its input. */
  readonly request: string
  /** That and what came of it. A call that has failed has none. */
  readonly outcome?: Outcome
  /** Another agent has worked for it until it got nowhere itself. */
  readonly isStandstill?: boolean
}

interface Outcome {
  readonly whole: string
  /** Without the durations, times and counts, which differ each time; "12 %" and "3/40" tell how far a build has come. */
  readonly words: string
  /** The same also without those of the input, such as an attempt's number. */
  readonly kind: string
}

/** The user has let a repeated call go on. */
type Consent = "once" | "always"

export interface Step {
  /** None where the step has only compacted, was refused, or was cut off. */
  readonly calls: ReadonlyArray<Call>
  readonly consent?: Consent | undefined
}

/** So many steps in a row without anything new end a turn. */
const PATIENCE = 10
export const STANDSTILL = `The last ${PATIENCE} steps brought nothing new, so the work was stopped`
/** After so many, the user is asked about a call that was made before. */
const DOUBT = 7
/** So often what comes of earlier calls may differ before that counts for nothing. */
const CHANGES = 100
/** Nothing can happen between the calls of one step, so fewer are enough there. */
const SAME_CALLS = 3
/**
 * So many steps in a row that differ in their numbers only end a turn too. A model that counts its attempts looks like one
 * that goes through numbered files, so they are many.
 */
const MONOTONY = 300
/** For so many counts one in which another agent came to a standstill: that one has taken hundreds itself. */
const STANDSTILL_WEIGHT = 100

const sorted = (_: string, value: unknown) =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value

const withoutNumbers = (text: string) => text.replace(/\w+/g, (word) => (/\d/.test(word) ? "0" : word))
const sharesIn = (text: string) => text.match(/[\d.,]{1,9}\s?(?:%|\/\s?\d)/g) ?? []

/** `output` is left out where the call has failed. */
export const callOf = (tool: string, input: unknown, output?: string): Call => {
  // What a model says of its call is new each time, too.
  const { description: _, ...given } = isRecord(input) ? input : { input }
  const text = `${tool} ${JSON.stringify(given, sorted)}`
  const request = Hash.fast(text)
  if (output === undefined) return { request }
  const words = withoutNumbers(output)
  const [whole, kind] = [`${request} ${output}`, `${withoutNumbers(text)} ${words}`]
  return {
    request,
    outcome: {
      whole: Hash.fast(whole),
      words: Hash.fast(`${request} ${words} ${sharesIn(output)}`),
      kind: Hash.fast(kind),
    },
  }
}

/** How many steps in a row have brought nothing new, where some count for a part only. */
const idleSteps = (steps: ReadonlyArray<Step>): number => {
  const worked = new Set<string>()
  // After a call that is made for the first time, all others may come to something else.
  const [seen, seenWords] = [new Set<string>(), new Set<string>()]
  let idle = 0
  for (const { calls, consent } of steps) {
    const done = calls.flatMap(({ request, outcome }) => (outcome ? [{ request, ...outcome }] : []))
    if (done.some(({ request }) => !worked.has(request))) {
      seen.clear()
      seenWords.clear()
    }
    const isNew = seenWords.size < CHANGES && done.some(({ words }) => !seenWords.has(words))
    const isCounting = done.some(({ whole }) => !seen.has(whole))
    for (const { request, whole, words } of done) {
      worked.add(request)
      seen.add(whole)
      seenWords.add(words)
    }
    const weight = (isCounting ? 0.5 : 1) * (consent === "always" ? 0.1 : 1)
    idle = isNew || consent === "once" ? 0 : idle + weight
  }
  return idle
}

/** How many steps in a row have brought nothing but other numbers. */
const monotonousSteps = (steps: ReadonlyArray<Step>): number => {
  const kinds = new Set<string>()
  let count = 0
  for (const { calls, consent } of steps) {
    const known = kinds.size
    for (const { outcome } of calls) if (outcome) kinds.add(outcome.kind)
    const weight = calls.some(({ isStandstill }) => isStandstill) ? STANDSTILL_WEIGHT : 1
    count = kinds.size > known || consent === "once" ? 0 : count + weight
  }
  return count
}

/** The steps of a turn, oldest first. They are kept here while a compaction hides them from the model. */
export class Course {
  readonly #steps = new Map<string, Step>()
  readonly #consents = new Map<string, Consent>()
  #turn: string | undefined

  /** Forgets the steps before a new prompt. */
  begin(prompt: string | undefined) {
    if (prompt === undefined || prompt === this.#turn) return
    this.#turn = prompt
    this.#steps.clear()
  }

  has(id: string) {
    return this.#steps.has(id)
  }

  add(id: string, calls: ReadonlyArray<Call>) {
    this.#steps.set(id, { calls, consent: this.#consents.get(id) })
  }

  /** For the step that is under way. */
  agree(id: string, consent: Consent) {
    this.#consents.set(id, consent)
  }

  isStuck() {
    const steps = [...this.#steps.values()]
    return idleSteps(steps) >= PATIENCE || monotonousSteps(steps) >= MONOTONY
  }

  /** Whether a call looks like one of a model that goes round in circles. It is among those of its step so far. */
  isLoop(id: string, { request }: Call, calls: ReadonlyArray<Call>) {
    const isSame = (call: Call) => call.request === request
    if (calls.filter(isSame).length >= SAME_CALLS) return true
    const steps = [...this.#steps.values()]
    const isKnown = steps.some((step) => step.calls.some(isSame))
    return isKnown && !this.#consents.has(id) && idleSteps(steps) >= DOUBT
  }
}
