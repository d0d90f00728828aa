/*
 * Runs the sampling choices and the output limit over model ids that exercise the order of the
 * rows and the patterns for Gemini. Undefined in a table means that no value is sent.
 */
import { expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import * as Sampling from "./sampling.ts"

it.each([
  ["Qwen3-Coder", 0.55, 1, undefined],
  ["kimi-k2-instruct", 0.6, undefined, undefined],
  ["kimi-k2-thinking", 1, undefined, undefined],
  ["kimi-k2.5", 1, 0.95, undefined],
  ["minimax-m2", 1, 0.95, 20],
  ["minimax-m2.1", 1, 0.95, 40],
  ["gemini-2.5-pro", 1, 0.95, 64],
  ["gemini-2.0-flash", undefined, undefined, undefined],
  ["gemini-3.5-flash-lite", undefined, undefined, undefined],
  ["claude-sonnet-4", undefined, undefined, undefined],
])("%s has temperature %s, top-p %s and top-k %s", (id, temperature, topP, topK) => {
  const chosen = model(id)
  expect([Sampling.temperature(chosen), Sampling.topP(chosen), Sampling.topK(chosen)]).toEqual([
    temperature,
    topP,
    topK,
  ])
})

// A limit of 0 counts as not stated: the smaller of 0 and 32,000 is 0, which is falsy, so the cap
// itself is returned.
it.each([
  [128_000, undefined, 32_000],
  [8192, undefined, 8192],
  [0, undefined, 32_000],
  [64_000, 16_000, 16_000],
])("lets a model with a limit of %s and a cap of %s write %s tokens", (output, cap, most) => {
  expect(Sampling.maxOutputTokens(model("m", { output }), cap)).toBe(most)
})
