/*
 * Feeds the public copy a provider that JSON can't hold as it is, and expects plain data back.
 */
import * as ProviderV2 from "@zodezidez/schema/provider"
import { expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import * as Provider from "./record.ts"

it("makes a public copy that JSON can hold, without incomplete models", () => {
  const whole = { ...model("whole"), extra: 1 }
  const { context: _, ...limit } = model("partial").limit
  const provider = {
    id: ProviderV2.ID.openai,
    name: "OpenAI",
    source: "config" as const,
    env: [],
    options: { baseURL: "u", fetch: () => {}, ids: [1n, Symbol("s")] },
    models: { whole, partial: { ...model("partial"), limit }, infinite: model("infinite", { output: Infinity }) },
  }
  const copy = Provider.toPublicInfo(provider as unknown as Provider.Info)
  // A function's field goes away, while a symbol in an array leaves null in its place. The
  // "infinite" model is dropped because its limits must be finite.
  expect(copy).toEqual({ ...provider, options: { baseURL: "u", ids: ["1", null] }, models: { whole } })
  expect(copy.models.whole).not.toBe(whole)
})
