// What benches share: the figures that they return to `scripts/bench.ts`, and the arithmetic of their rounds.

/** At most so many times the baseline, at most so much more than it, or at most so much whatever the baseline is. */
export type Aim = { readonly times: number } | { readonly more: number } | { readonly most: number }

export interface Figure {
  readonly what: string
  readonly value: number
  /** Of the value, the baseline and the aim. Milliseconds unless another is named. */
  readonly unit?: string
  /** What the value is held against, measured in the same run. */
  readonly baseline?: readonly [what: string, value: number]
  readonly aim?: Aim
}

/** The figures, or the reason why this machine can't measure them. */
export type Bench = () => Promise<ReadonlyArray<Figure> | string>

export const percentile = (values: ReadonlyArray<number>, share: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!

/** What a bench reports of its rounds: one slow round doesn't count. */
export const median = (values: ReadonlyArray<number>) => percentile(values, 0.5)

/** In milliseconds. */
export const timed = async (work: () => unknown) => {
  const start = performance.now()
  await work()
  return performance.now() - start
}
