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
  /** For so long it has run or waited. Neither the model's time counts nor another agent's: they cost. */
  readonly seconds?: number
}

interface Outcome {
  /** Without what differs each time by chance. */
  readonly whole: string
  /** Without all numbers, but for those like "3/40", which tell how far a build has come. */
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
  /** It has changed a file that no step before it had changed. */
  readonly isWork: boolean
}

const STOPPED = "so the work was stopped"
export const STANDSTILL = `The last steps brought nothing new, ${STOPPED}`
/** The desktop tells the two apart by their words. */
export const FAILURES = `The last steps have all failed, ${STOPPED}`
export const isStandstill = (message: string | undefined) => message?.endsWith(STOPPED) === true

/** So many steps in a row without anything new end a turn: the user may be away, and then the night is lost. */
const PATIENCE = 20
/** From so many on, the user is asked about a call that was made before. */
const DOUBT = 12
/** A step weighs half when the steps in a row take so many seconds on average, and less and less beyond. */
const HALF_WEIGHT = 2
/** So often what comes of earlier calls may differ before that counts for nothing. */
const CHANGES = 100
/** Nothing can happen between the calls of one step, so fewer are enough there. */
const SAME_CALLS = 3
/**
 * So many steps in a row that differ in their numbers only end a turn too. A model that counts its attempts looks like one
 * that goes through numbered files, so they are many.
 */
const MONOTONY = 600
/** Steps that change another file each are work, but a model can also write new files without end. */
const WORKS = 1000
/** For so many counts one in which another agent came to a standstill: that one has taken hundreds itself. */
const STANDSTILL_WEIGHT = 200

/** A model that repeats itself may space its texts anew each time, and name its fields in another order. */
const plain = (_: string, value: unknown) => {
  if (typeof value === "string") return value.replace(/\s+/g, "")
  return isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value
}

const withoutNumbers = (text: string) => text.replace(/[\w-]+/g, (word) => (/\d/.test(word) ? "" : word))
/** Identifiers, measures and times differ each time, while a plain number may tell how far something has come. */
const withoutChance = (text: string) =>
  text.replace(/[\w.:-]+/g, (word) => (/\d/.test(word) && !/^\d+$/.test(word) ? "" : word))
/** Programs give their temporary folders another name each time. */
const withoutTemporaryNames = (text: string) => text.replace(/([/\\](?:[Tt]e?mp|T)[/\\])[\w.-]+/g, "$1")
/** Tests often tell only of some how long they took, as in "(12 ms)". */
const compact = (text: string) => text.replace(/[^\S\n]+|[()]+/g, "")
/** In any order: what searches or tests side by side tells of each file when it is done. */
const linesOf = (text: string) => compact(text).split("\n").toSorted()
const sharesIn = (text: string) => text.match(/\d+\/\d+/g) ?? []

/** What comes of a call. A picture's address holds its data. */
export interface Result {
  readonly text: string
  readonly pictures?: ReadonlyArray<string>
}

/** A call that has failed has no result. */
export const callOf = (tool: string, input: unknown, result?: Result): Call => {
  // What a model says of its call is new each time, too.
  const { description: _, ...given } = isRecord(input) ? input : { input }
  const text = `${tool} ${JSON.stringify(given, plain)}`
  const request = Hash.fast(text)
  if (!result) return { request }
  const shown = withoutTemporaryNames(result.text)
  const pictures = (result.pictures ?? []).map(Hash.fast)
  // A log that only grows tells the same.
  const told = `${[...new Set(linesOf(withoutNumbers(shown)))]} ${pictures}`
  return {
    request,
    outcome: {
      whole: Hash.fast(`${request} ${linesOf(withoutChance(shown))} ${pictures}`),
      words: Hash.fast(`${request} ${told} ${sharesIn(shown)}`),
      kind: Hash.fast(`${withoutNumbers(text)} ${told}`),
    },
  }
}

/** Steps in a row that bring nothing new. */
class Streak {
  #weight = 0
  #others = 0
  #steps = 0
  #seconds = 0
  #failures = 0

  /** `isOther` tells that it differs from all steps before, if only in its numbers. */
  add({ calls }: Step, weight = 1, isOther = false) {
    this.#weight += weight
    this.#steps++
    this.#seconds += Math.max(0, ...calls.map(({ seconds = 0 }) => seconds))
    if (isOther) this.#others += weight
    if (calls.length > 0 && calls.every(({ outcome }) => !outcome)) this.#failures++
  }

  get weight() {
    // Where one call goes on and the next looks at what came of it, they count for one.
    const weight = this.#weight - Math.min(this.#others, this.#weight / 2)
    const seconds = Math.floor(this.#seconds / Math.max(1, this.#steps))
    return weight / (1 + seconds / HALF_WEIGHT)
  }

  get hasOnlyFailed() {
    return this.#failures === this.#steps
  }
}

/** The latest steps that have brought nothing new. */
const idleSteps = (steps: ReadonlyArray<Step>): Streak => {
  const [tried, worked] = [new Set<string>(), new Set<string>()]
  // After a call that works for the first time, all others may come to something else.
  const seen = new Set<string>()
  let changes = 0
  let idle = new Streak()
  for (const step of steps) {
    const { calls, consent, isWork } = step
    const done = calls.flatMap(({ request, outcome }) => (outcome ? [{ request, ...outcome }] : []))
    if (done.some(({ request }) => !worked.has(request))) {
      seen.clear()
      changes = 0
    }
    const isNew = isWork || done.some(({ words }) => !seen.has(words))
    const isOther = calls.some(({ request }) => !tried.has(request)) || done.some(({ whole }) => !seen.has(whole))
    if (isNew) changes++
    for (const { request } of calls) tried.add(request)
    for (const { request, whole, words } of done) {
      worked.add(request)
      seen.add(whole).add(words)
    }
    if ((isNew && changes <= CHANGES) || consent === "once") idle = new Streak()
    else idle.add(step, consent === "always" ? 0.1 : 1, isOther)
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
