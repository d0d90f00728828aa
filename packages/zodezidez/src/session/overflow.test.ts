/*
 * Checks the token arithmetic that decides when a conversation is compacted, and the reading of a
 * history that tells whether the last compaction helped. Made-up model limits go through the pure
 * functions, so each expected number can be worked out by hand. The later tests build on the bound
 * found in the first ones: 168,000 tokens for a context of 200,000, and 16,000 for one of 32,000.
 */
import { MessageID, type WithParts } from "@zodezidez/schema/v1/session"
import { describe, expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import { isCompactionFutile, isJustCompacted, isOverflow, outputTokens, spare, usable } from "./overflow.ts"

/**
 * Leaves the input limit out when none is given; usable then subtracts the output from the context
 * instead of a reserve from the input.
 */
const limited = (context: number, output: number, input?: number) => ({
  ...model("m"),
  limit: { context, output, ...(input !== undefined && { input }) },
})

// Output is capped at 32,000 and at half the context, so the first row is 200,000 - 32,000. With
// an input limit only a reserve is taken off, the least of 20,000, the output and half the input:
// 16,000 - 8,000 in the sixth row.
describe("a prompt may have", () => {
  it.each([
    [168_000, limited(200_000, 64_000), {}],
    [180_000, limited(400_000, 64_000, 200_000), {}],
    [150_000, limited(400_000, 64_000, 200_000), { reserved: 50_000 }],
    [0, limited(0, 64_000), {}],
    // Such a model would otherwise have no room for a prompt at all.
    [16_000, limited(32_000, 32_000), {}],
    [8_000, limited(32_000, 32_000, 16_000), {}],
    [1_000, limited(32_000, 32_000, 16_000), { reserved: 15_000 }],
  ])("%i tokens of %j with %j", (expected, { limit }, compaction) => {
    expect(usable({ cfg: { compaction }, model: { ...model("m"), limit } })).toBe(expected)
  })
})

// The first row is 32,768 - 8,192 - 8,000. In the second a prompt may have 4,096, less than the
// instructions take, so a quarter of it is given.
it.each([
  [16_576, limited(32_768, 8192)],
  // Smaller than the instructions: something must be readable all the same.
  [1024, limited(8192, 8192)],
  [Number.POSITIVE_INFINITY, limited(0, 0)],
])("%i tokens are left for a conversation: %j", (expected, model) => expect(spare({ cfg: {}, model })).toBe(expected))

it.each([
  [32_000, limited(200_000, 0), undefined],
  [8_192, limited(200_000, 8_192), undefined],
  [4_096, limited(200_000, 8_192), 4_096],
  [16_000, limited(32_000, 32_000), undefined],
  [32_000, limited(0, 0), undefined],
])("a step asks for %i output tokens at most: %j", (expected, { limit }, cap) => {
  expect(outputTokens({ ...model("m"), limit }, cap)).toBe(expected)
})

/**
 * Adds three tokens to the input, one each for output, cache read and cache write, so 167,997 is
 * the first input to reach 168,000.
 */
const counts = (input: number, total?: number) => ({
  input,
  output: 1,
  reasoning: 0,
  cache: { read: 1, write: 1 },
  ...(total !== undefined && { total }),
})

it("overflows once a step's tokens reach the bound, unless compaction is off", () => {
  const limits = { cfg: {}, model: limited(200_000, 64_000) }
  const overflows = (tokens: ReturnType<typeof counts>) => isOverflow({ ...limits, tokens })
  // A total of 0 counts as not given and the sum is used; a real total wins over the sum.
  expect([counts(167_996), counts(167_997), counts(167_997, 0), counts(1, 168_000)].map(overflows)).toEqual([
    false,
    true,
    true,
    true,
  ])
  expect(isOverflow({ ...limits, cfg: { compaction: { auto: false } }, tokens: counts(10 ** 6) })).toBe(false)
  expect(isOverflow({ cfg: {}, model: limited(0, 0), tokens: counts(10 ** 6) })).toBe(false)
})

describe("after an automatic compaction", () => {
  const limits = { cfg: {}, model: limited(32_000, 32_000) }
  /** The kept turn stands behind the summary, though it is older. */
  const history = (auto: boolean, ...steps: ReadonlyArray<number | "failed">) =>
    [
      { info: { id: "msg_3", role: "user", time: { created: 3 } }, parts: [{ type: "compaction", auto }] },
      {
        info: {
          id: "msg_4",
          role: "assistant",
          summary: true,
          finish: "stop",
          parentID: "msg_3",
          time: { created: 4 },
        },
      },
      { info: { id: "msg_2", role: "assistant", finish: "stop", tokens: counts(30_000), time: { created: 2 } } },
      ...steps.map((input, index) => ({
        info: {
          id: MessageID.make(`msg_${index + 5}`),
          role: "assistant",
          time: { created: index + 5 },
          ...(input !== "failed" && { finish: "stop", tokens: counts(input) }),
        },
      })),
    ].map((message) => ({ parts: [], ...message })) as unknown as Array<WithParts>

  // Only the first finished step created after the summary counts, against a bound of 16,000. The
  // kept turn with its 30,000 tokens is older and must not be taken for it; a failed step has no
  // finish and leaves the question open.
  it.each([
    ["helped", history(true, 1000, 30_000), false, false],
    ["could not help", history(true, 20_000, 1000), true, false],
    ["has not been tried", history(true), false, true],
    ["was followed by a failure", history(true, "failed"), false, true],
    ["was the user's", history(false, 20_000), false, false],
    ["never was", history(false, 20_000).slice(2), false, false],
  ])("that %s", (_, messages, futile, justCompacted) => {
    expect([isCompactionFutile(messages, limits), isJustCompacted(messages)]).toEqual([futile, justCompacted])
  })

  it("a new prompt may have another one", () => {
    const prompt = (created: number) => ({ info: { id: `msg_${created}`, role: "user", time: { created } }, parts: [] })
    const prompts = [prompt(6), prompt(7)] as unknown as Array<WithParts>
    // The summary was created at 4, so both prompts are newer. The first may belong to the
    // compaction itself; the second is a new one.
    const after = (count: number) => isJustCompacted([...history(true, "failed"), ...prompts.slice(0, count)])
    expect([after(1), after(2)]).toEqual([true, false])
  })
})
