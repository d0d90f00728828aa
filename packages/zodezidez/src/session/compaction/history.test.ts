/*
 * Checks on invented histories where `select` cuts, how large the budget for recent turns is, and
 * which old outputs `prunable` gives up. The messages are cast and carry little beyond what these
 * functions read. In the cutting cases an id holds the message's index, so the expected start also
 * tells how long `head` must be.
 */
import type { WithParts } from "@zodezidez/schema/v1/session"
import { Effect, Logger } from "effect"
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import { preserveRecentBudget, select } from "./history.ts"
import { prunable } from "./prune.ts"

/** Written as `user` or `assistant` with a size: "u1 a5 a5". */
const history = (sizes: string) =>
  sizes.split(" ").map((each, index) => ({
    info: { id: `msg_${index}`, role: each.startsWith("u") ? "user" : "assistant", size: Number(each.slice(1)) },
    parts: [],
  })) as unknown as Array<WithParts>

const sizeOf = (messages: ReadonlyArray<WithParts>) =>
  Effect.succeed(messages.reduce((total, { info }) => total + (info as unknown as { size: number }).size, 0))

describe("with a budget of 10, what is kept begins", () => {
  // In the third row the newest turn takes 5 and leaves 5 for the one before: `a3 a2` fits
  // exactly, `a9 a3 a2` doesn't, so the cut lands on msg_4.
  it.each([
    ["with the turns that fit", "u9 a9 u1 a1 u1 a1", {}, "msg_2"],
    ["with no more turns than wanted", "u9 a9 u1 a1 u1 a1", { tail_turns: 1 }, "msg_4"],
    ["in the middle of a turn that is too large", "u9 a9 u5 a9 a3 a2 u1 a4", {}, "msg_4"],
    ["also of the newest one", "u1 a1 u1 a20 a7 a3", {}, "msg_4"],
    ["nowhere when the newest message is too large", "u1 a1 u1 a20", {}, undefined],
    ["nowhere when everything fits", "u1 a1 u1 a1", {}, undefined],
    ["nowhere when nothing is wanted", "u1 a1 u1 a1 u1 a1", { tail_turns: 0 }, undefined],
    ["nowhere without a budget", "u1 a1 u1 a1 u1 a1", { preserve_recent_tokens: 0 }, undefined],
  ])("%s: %s", (_, sizes, settings, start) => {
    const compaction = { preserve_recent_tokens: 10, ...settings }
    const messages = history(sizes)
    // The empty logger layer silences what `select` logs when it finds no start.
    const { head, tail_start_id } = Effect.runSync(
      Effect.provide(select(messages, { compaction }, model("m"), sizeOf), Logger.layer([])),
    )
    expect(tail_start_id).toBe(start)
    expect(head).toHaveLength(start ? Number(start.slice(4)) : messages.length)
  })
})

// A quarter, held between 2000 and 8000: 50,000 less 25,000 of output leaves 25,000, hence 6250.
it.each([
  [200_000, 8000],
  [50_000, 6250],
  [8000, 2000],
])("of a context of %i tokens, %i are for recent turns", (context, budget) => {
  expect(preserveRecentBudget({}, { ...model("m"), limit: { context, output: 25_000 } })).toBe(budget)
})

describe("old tool outputs are left out", () => {
  const tool = (kilotokens: number, traits: { readonly tool?: string; readonly compacted?: number } = {}) => ({
    type: "tool",
    tool: traits.tool ?? "read",
    state: {
      status: "completed",
      output: "x".repeat(kilotokens * 4000),
      time: { ...(traits.compacted && { compacted: traits.compacted }) },
    },
  })
  // The parts come before two turns of 90k each, which must not count: one alone would use up the
  // protected 40k.
  const session = (...parts: ReadonlyArray<object>) =>
    [
      { info: { role: "user" }, parts: [] },
      { info: { role: "assistant" }, parts },
      { info: { role: "user" }, parts: [] },
      { info: { role: "assistant" }, parts: [tool(90)] },
      { info: { role: "user" }, parts: [] },
      { info: { role: "assistant" }, parts: [tool(90)] },
    ] as unknown as Array<WithParts>

  // In the first row the newest 40k just stay, and 15k twice makes 30k, above the minimum of 20k.
  // In the second, exactly 20k isn't enough.
  it.each([
    ["beyond the newest", session(tool(15), tool(15), tool(40)), 2],
    ["unless it's too little", session(tool(20), tool(40)), 0],
    ["unless it's a skill", session(tool(30, { tool: "skill" }), tool(40)), 0],
    ["up to those that are left out already", session(tool(90), tool(1, { compacted: 1 }), tool(30), tool(40)), 1],
    ["but not of the last two turns", session().slice(2), 0],
  ])("%s", (_, messages, count) => {
    expect(prunable(messages).parts).toHaveLength(count)
  })
})
