/** When a press becomes a drag. */

export interface Press {
  startX: number
  startY: number
  currentX: number
  currentY: number
  elapsedMs: number
  pointerType: string
}

export type Verdict = "satisfied" | "pending" | "aborted"

export interface StartCondition {
  /** The press is judged again after this time, even if it never moves. */
  requiredDuration?: number
  evaluate(press: Press): Verdict
}

export type StartConditions = readonly StartCondition[] | ((event: PointerEvent) => readonly StartCondition[])

interface Threshold {
  value: number
  /** Moving further than this many pixels aborts. */
  tolerance?: number
}

const travelled = (press: Press) => Math.hypot(press.currentX - press.startX, press.currentY - press.startY)

function judge(press: Press, reached: number, { value, tolerance }: Threshold): Verdict {
  if (tolerance !== undefined && travelled(press) > tolerance) return "aborted"
  return reached >= value ? "satisfied" : "pending"
}

export function distanceCondition(pixels: Threshold): StartCondition {
  return { evaluate: (press) => judge(press, travelled(press), pixels) }
}

export function delayCondition(milliseconds: Threshold): StartCondition {
  return { requiredDuration: milliseconds.value, evaluate: (press) => judge(press, press.elapsedMs, milliseconds) }
}

const MOUSE = [distanceCondition({ value: 5 })]
const TOUCH = [delayCondition({ value: 300, tolerance: 8 })]

export function defaultStartConditions(pointerType: string): readonly StartCondition[] {
  return pointerType === "mouse" ? MOUSE : TOUCH
}

export function resolveStartConditions(event: PointerEvent, given?: StartConditions): readonly StartCondition[] {
  return typeof given === "function" ? given(event) : (given ?? defaultStartConditions(event.pointerType))
}

/** One satisfied condition is enough; with none left pending, also in an empty list, the press is given up. */
export function evaluateAll(conditions: readonly StartCondition[], press: Press): Verdict {
  const verdicts = conditions.map((condition) => condition.evaluate(press))
  return (["satisfied", "pending"] as const).find((verdict) => verdicts.includes(verdict)) ?? "aborted"
}
