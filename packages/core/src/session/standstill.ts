// Judges whether the steps of a turn still get anywhere. Some models repeat themselves without end, each time at the user's
// cost. So a repetition weighs what it costs: next to nothing where a command has run or slept for a minute. Only what the
// models call and what comes of it counts: their words are always new.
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
  /** There is no such tool, or the input could not be read. */
  readonly isInvalid?: boolean
  /** For so long a command has run. Neither the model's time counts nor another agent's: they cost. */
  readonly seconds?: number
}

/** In any order of its lines: what searches or tests side by side tells of each file when it is done. */
interface Outcome {
  readonly whole: string
  /** Without the durations, times and counts, which differ each time; "12 %" and "3/40" tell how far a build has come. */
  readonly words: string
  /** The same also without those of the input, such as an attempt's number. */
  readonly kind: string
  /** Marks of the single lines and shares. They are numbers, since a turn keeps them all. */
  readonly lines: ReadonlyArray<number>
}

/** The user has let a repeated call go on. */
type Consent = "once" | "always"

export interface Step {
  /** None where the step has only compacted, was refused, or was cut off. */
  readonly calls: ReadonlyArray<Call>
  readonly consent?: Consent | undefined
  /** It has changed a file that no step before it had changed. */
  readonly isWork: boolean
}

const STOPPED = "so the work was stopped"
export const STANDSTILL = `The last steps brought nothing new, ${STOPPED}`
/** The desktop tells the two apart by their words. */
export const FAILURES = `The last steps have all failed, ${STOPPED}`
export const isStandstill = (message: string | undefined) => message?.endsWith(STOPPED) === true

/** Steps of this weight in a row without anything new end a turn. */
const PATIENCE = 10
/** From this weight on, the user is asked about a call that was made before. */
const DOUBT = 7
/** A step weighs half when the steps in a row take so many seconds on average, and less and less beyond. */
const HALF_WEIGHT = 8
/** One long command doesn't excuse the many short ones after it. */
const LONGEST = 60
/** Of a step that fails with a call that was never made before: to look in another place is no repetition. */
const TRY_WEIGHT = 0.25
/** The lines of a result that is no single record. */
const LONG_LIST = 20
/** So often what comes of earlier calls may differ before that counts for nothing. */
const CHANGES = 100
/** Nothing can happen between the calls of one step, so fewer are enough there. */
const SAME_CALLS = 3
/**
 * So many steps in a row that differ in their numbers only end a turn too. A model that counts its attempts looks like one
 * that goes through numbered files, so they are many.
 */
const MONOTONY = 300
/** Steps that change another file each are work, but a model can also write new files without end. */
const WORKS = 1000
/** For so many counts one in which another agent came to a standstill: that one has taken hundreds itself. */
const STANDSTILL_WEIGHT = 100

/** A model that repeats itself may space its texts anew each time, and name its fields in another order. */
const plain = (_: string, value: unknown) => {
  if (typeof value === "string") return value.replace(/\s+/g, "")
  return isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value
}

const withoutNumbers = (text: string) => text.replace(/\w+/g, (word) => (/\d/.test(word) ? "0" : word))
const sharesIn = (text: string) => text.match(/[\d.,]{1,9}(?:%|\/\d)/g) ?? []

/** Gives each item of a list its line, also where all are on one, as in JSON. */
const itemize = (output: string) => output.replace(/\\n|":"|,(?!\d)/g, "\n")
const linesOf = (text: string) => text.replace(/[^\S\n]+|["{}[\]\\]+/g, "").split("\n")
const markOf = (line: string) => Number.parseInt(Hash.checksum(line) ?? "0", 36)
const inAnyOrder = (texts: ReadonlyArray<string>) => texts.toSorted().join("\n")

/** `output` is left out where the call has failed. */
export const callOf = (tool: string, input: unknown, output?: string): Call => {
  // What a model says of its call is new each time, too.
  const { description: _, ...given } = isRecord(input) ? input : { input }
  const text = `${tool} ${JSON.stringify(given, plain)}`
  const request = Hash.fast(text)
  if (output === undefined) return { request }
  const items = itemize(output)
  const [lines, words] = [linesOf(items), linesOf(withoutNumbers(items))]
  const told = [...words, ...lines.flatMap(sharesIn)]
  return {
    request,
    outcome: {
      whole: Hash.fast(`${request} ${inAnyOrder(lines)}`),
      words: Hash.fast(`${request} ${inAnyOrder(told)}`),
      kind: Hash.fast(`${withoutNumbers(text)} ${inAnyOrder(words)}`),
      lines: told.map(markOf),
    },
  }
}

/** Steps in a row that bring nothing new. */
class Streak {
  #weight = 0
  #steps = 0
  #seconds = 0
  #failures = 0

  add({ calls }: Step, weight: number) {
    this.#weight += weight
    this.#steps++
    this.#seconds += Math.min(LONGEST, Math.max(0, ...calls.map(({ seconds = 0 }) => seconds)))
    if (calls.length > 0 && calls.every(({ outcome }) => !outcome)) this.#failures++
  }

  get weight() {
    const seconds = Math.floor(this.#seconds / Math.max(1, this.#steps))
    return this.#weight / (1 + (seconds / HALF_WEIGHT) ** 2)
  }

  get hasOnlyFailed() {
    return this.#failures === this.#steps
  }
}

interface Result extends Outcome {
  readonly request: string
}

/** The lines that calls have shown. */
class Shown {
  readonly #before = new Set<number>()
  readonly #last = new Map<string, ReadonlyArray<number>>()

  add({ request, lines }: Result) {
    for (const line of this.#last.get(request) ?? []) this.#before.add(line)
    this.#last.set(request, lines)
  }

  /**
   * A long list may show another part of the same each time, or tell only now and then how long a test took. A few lines
   * may be a record, in which others tell of another case.
   */
  hasNews({ request, lines }: Result) {
    const last = this.#last.get(request)
    if (!last || lines.length < LONG_LIST) return true
    const changed = new Set(lines).difference(new Set(last))
    return changed.size === 0 || !changed.isSubsetOf(this.#before)
  }
}

/** The latest steps that have brought nothing new. */
const idleSteps = (steps: ReadonlyArray<Step>): Streak => {
  const [tried, worked] = [new Set<string>(), new Set<string>()]
  // After a call that is made for the first time, all others may come to something else.
  const [seen, seenWords] = [new Set<string>(), new Set<string>()]
  let shown = new Shown()
  let works = 0
  let idle = new Streak()
  for (const step of steps) {
    const { calls, consent, isWork } = step
    const done = calls.flatMap(({ request, outcome }) => (outcome ? [{ request, ...outcome }] : []))
    if (done.some(({ request }) => !worked.has(request))) {
      seen.clear()
      seenWords.clear()
      shown = new Shown()
      works = 0
    }
    const hasNews = done.some((result) => !seenWords.has(result.words) && shown.hasNews(result))
    const isNew = seenWords.size + works < CHANGES && (isWork || hasNews)
    const isCounting = done.some(({ whole, words }) => seenWords.has(words) && !seen.has(whole))
    const isTry = calls.some(({ request, isInvalid }) => !isInvalid && !tried.has(request))
    if (isWork) works++
    for (const { request } of calls) tried.add(request)
    for (const result of done) {
      worked.add(result.request)
      seen.add(result.whole)
      seenWords.add(result.words)
      shown.add(result)
    }
    if (isNew || consent === "once") idle = new Streak()
    else idle.add(step, (isCounting ? 0.5 : 1) * (isTry ? TRY_WEIGHT : 1) * (consent === "always" ? 0.1 : 1))
  }
  return idle
}

/** The latest steps that have brought nothing but other numbers. */
const monotonousSteps = (steps: ReadonlyArray<Step>): Streak => {
  const kinds = new Set<string>()
  let works = 0
  let streak = new Streak()
  for (const step of steps) {
    const known = kinds.size
    for (const { outcome } of step.calls) if (outcome) kinds.add(outcome.kind)
    const hasStandstill = step.calls.some(({ isStandstill }) => isStandstill)
    const isWork = step.isWork && !hasStandstill && ++works < WORKS
    if (kinds.size > known || isWork || step.consent === "once") streak = new Streak()
    else streak.add(step, hasStandstill ? STANDSTILL_WEIGHT : 1)
  }
  return streak
}

/** The steps of a turn, oldest first. They are kept here while a compaction hides them from the model. */
export class Course {
  readonly #steps = new Map<string, Step>()
  readonly #consents = new Map<string, Consent>()
  /** All that the turn has changed. */
  readonly #files = new Set<string>()
  #turn: string | undefined

  /** Forgets the steps before a new prompt. */
  begin(prompt: string | undefined) {
    if (prompt === undefined || prompt === this.#turn) return
    this.#turn = prompt
    this.#steps.clear()
    this.#files.clear()
  }

  has(id: string) {
    return this.#steps.has(id)
  }

  /** `files` are those that the step has changed. */
  add(id: string, calls: ReadonlyArray<Call>, files: ReadonlyArray<string> = []) {
    const known = this.#files.size
    for (const file of files) this.#files.add(file)
    this.#steps.set(id, { calls, consent: this.#consents.get(id), isWork: this.#files.size > known })
  }

  /** For the step that is under way. */
  agree(id: string, consent: Consent) {
    this.#consents.set(id, consent)
  }

  /** Why the turn is to end, or nothing while it gets somewhere. */
  standstill(): string | undefined {
    const steps = [...this.#steps.values()]
    const idle = idleSteps(steps)
    if (idle.weight >= PATIENCE) return idle.hasOnlyFailed ? FAILURES : STANDSTILL
    return monotonousSteps(steps).weight >= MONOTONY ? STANDSTILL : undefined
  }

  /** Whether a call looks like one of a model that goes round in circles. It is among those of its step so far. */
  isLoop(id: string, { request }: Call, calls: ReadonlyArray<Call>) {
    const isSame = (call: Call) => call.request === request
    if (calls.filter(isSame).length >= SAME_CALLS) return true
    const steps = [...this.#steps.values()]
    const isKnown = steps.some((step) => step.calls.some(isSame))
    return isKnown && !this.#consents.has(id) && idleSteps(steps).weight >= DOUBT
  }
}
