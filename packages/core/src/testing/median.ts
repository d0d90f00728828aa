/** What a bench reports of its rounds: one slow round doesn't count. */
export const median = (values: ReadonlyArray<number>) => values.toSorted((a, b) => a - b)[values.length >> 1]!
