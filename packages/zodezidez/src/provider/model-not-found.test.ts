import * as ProviderV2 from "@zodezidez/schema/provider"
import { expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import { modelNotFound } from "./model-not-found.ts"
import type { Info } from "./record.ts"

const providers = (ids: Readonly<Record<string, ReadonlyArray<string>>>): Record<string, Info> =>
  Object.fromEntries(
    Object.entries(ids).map(([id, models]) => [
      id,
      {
        id: ProviderV2.ID.make(id),
        name: id,
        source: "config",
        env: [],
        options: {},
        models: Object.fromEntries(
          models.map((name) => {
            const status = (["alpha", "deprecated"] as const).find((word) => name.includes(word)) ?? "active"
            return [name, model(name, { status })]
          }),
        ),
      },
    ]),
  )

const connected = providers({
  openai: ["gpt-5", "gpt-5-mini", "deprecated-nano", "alpha-nano"],
  anthropic: ["claude-haiku-4-5", "claude-sonnet-4"],
  local: [],
})
const catalog = providers({ openai: ["gpt-4"], openrouter: ["qwen"], local: ["llama"] })

it.each([
  ["openai", "mini-gpt", " Did you mean: gpt-5-mini, gpt-5?"],
  ["anthropic", "SONNET", " Did you mean: claude-sonnet-4?"],
  ["openai", "nano", ""],
  ["opnai", "gpt-5", " Did you mean: openai?"],
  // Known to the catalogue, but not connected or without models.
  ["openrouter", "qwn", " Did you mean: qwen?"],
  ["local", "lama", " Did you mean: llama?"],
  ["constructor", "name", ""],
])("answers for %s/%s", (providerID, modelID, hint) => {
  const error = modelNotFound({ providerID, modelID, providers: connected, catalog, experimental: false })
  expect(error.message).toBe(`Model not found: ${providerID}/${modelID}.${hint}`)
})

it("names experimental models when they are on", () => {
  const lookup = { providerID: "openai", modelID: "nano", providers: connected, catalog, experimental: true }
  expect(modelNotFound(lookup).suggestions).toEqual(["alpha-nano"])
})
