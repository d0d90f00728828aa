// Temperature, top-p, top-k and the output limit that suit a model family. Without a value here, none is sent.
import type { Model } from "../record.ts"

/** For models that state no limit, and the most that others get unless the user asks for more. */
export const OUTPUT_TOKEN_MAX = 32_000

const GEMINI_MODELS_WITH_SAMPLING_DEFAULTS = [
  /gemini-2[.-]5(?:[.-]|$)/,
  /gemini-3-(?:flash|pro)(?:[.-]|$)/,
  /gemini-3[.-]1(?:[.-]|$)/,
  /gemini-3[.-]5-flash(?!-lite)(?:[.-]|$)/,
]

/** The first row whose text is part of the model's id decides. */
type Rows = ReadonlyArray<readonly [part: string, value: (id: string) => number | undefined]>

const has = (id: string, ...parts: ReadonlyArray<string>) => parts.some((part) => id.includes(part))
const gemini = (value: number) => (id: string) =>
  GEMINI_MODELS_WITH_SAMPLING_DEFAULTS.some((pattern) => pattern.test(id)) ? value : undefined

const temperatures: Rows = [
  ["north-mini-code", () => 1],
  ["qwen", () => 0.55],
  ["claude", () => undefined],
  ["gemini", gemini(1)],
  ["glm-4.6", () => 1],
  ["glm-4.7", () => 1],
  ["minimax-m2", () => 1],
  ["kimi-k2", (id) => (has(id, "thinking", "k2.", "k2p", "k2-5") ? 1 : 0.6)],
]

const topPs: Rows = [
  ["qwen", () => 1],
  ["gemini", gemini(0.95)],
  ["minimax-m2", () => 0.95],
  ["kimi-k2.5", () => 0.95],
  ["kimi-k2p5", () => 0.95],
  ["kimi-k2-5", () => 0.95],
]

const topKs: Rows = [
  ["minimax-m2", (id) => (has(id, "m2.", "m25", "m21") ? 40 : 20)],
  ["gemini", gemini(64)],
]

const choose = (rows: Rows) => (model: Model) => {
  const id = model.api.id.toLowerCase()
  return rows.find(([part]) => id.includes(part))?.[1](id)
}

export const temperature = choose(temperatures)
export const topP = choose(topPs)
export const topK = choose(topKs)

export const maxOutputTokens = (model: Model, cap = OUTPUT_TOKEN_MAX) => Math.min(model.limit.output, cap) || cap
