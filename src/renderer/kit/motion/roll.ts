/** Decides how a `RollingText` gets from the text it shows to the next one. */

export interface Roll {
  identity: string
  text: string
  /** The text that is rolling out; empty when there is none. */
  outgoing: string
  rolling: boolean
  /** Counts the rolls, so that each gets a new element and its animation starts from the beginning. */
  generation: number
}

export interface RollInput {
  identity: string
  text: string
  animate: boolean
  animateInitial: boolean
  reducedMotion: boolean
}

export function nextRoll(shown: Roll | undefined, input: RollInput): Roll {
  const { identity, text } = input
  if (shown?.identity === identity && shown.text === text) return input.reducedMotion ? settled(shown) : shown
  const rolling = input.animate && !input.reducedMotion && (input.animateInitial || shown?.identity === identity)
  return {
    identity,
    text,
    rolling,
    outgoing: rolling ? (shown?.text ?? "") : "",
    generation: (shown?.generation ?? 0) + (rolling ? 1 : 0),
  }
}

export function settled(roll: Roll): Roll {
  return roll.rolling ? { ...roll, outgoing: "", rolling: false } : roll
}
