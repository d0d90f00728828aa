/*
 * Checks the pure part of `resolve`, which needs neither catalogue nor connections: a catalogue
 * model goes in, and a bound route or an error comes out. `bind` builds that model around the
 * `api` under test, and the two tables cover what is bound and what is refused.
 */
import * as LLM from "@zodezidez/llm/llm"
import { Route } from "@zodezidez/llm/route/route"
import * as Model from "@zodezidez/schema/model"
import * as Provider from "@zodezidez/schema/provider"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect } from "effect"
import { Headers } from "effect/http"
import { expect, it } from "vitest"
import { resolve } from "./model.ts"

const base = Model.Info.empty(Provider.ID.make("p"), Model.ID.make("m"))

/**
 * The model's own variant "gone" is not in its list, so "default" leaves the request as
 * configured.
 */
const bind = (api: object, variant?: string, credential?: Parameters<typeof resolve>[2]) => {
  const model = {
    ...base,
    api: { id: "wire-name", type: "aisdk", ...api },
    request: { headers: { a: "1" }, body: { apiKey: "configured", effort: "low" }, variant: "gone" },
    variants: [{ id: "high", headers: { b: "2" }, body: { effort: "high" } }],
  } as unknown as Model.Info
  const chosen = { id: base.id, providerID: base.providerID, variant: variant as Model.VariantID | undefined }
  return Effect.runPromise(resolve({ id: SessionID.create(), model: chosen }, model, credential))
}

// The first row has no credential and falls back to the configured key; in the second the stored
// key wins over it.
it.each([
  ["@ai-sdk/openai", "openai-responses", undefined, { authorization: "Bearer configured" }],
  ["@ai-sdk/anthropic", "anthropic-messages", { type: "key", key: "stored" } as const, { "x-api-key": "stored" }],
])("binds %s to its route, with the key in a header and not in the body", async (name, id, credential, headers) => {
  const model = await bind({ package: name }, "high", credential)
  const route = Route.of(model)
  expect([model.id, model.provider, route.id]).toEqual(["wire-name", "p", id])
  // "high" replaces the effort "low" and adds the header `b`, while `a` stays.
  expect([route.defaults.http?.body, route.defaults.headers]).toEqual([{ effort: "high" }, { a: "1", b: "2" }])
  const input = { request: LLM.request({ model }), method: "POST", url: "", body: "", headers: Headers.empty }
  expect({ ...(await Effect.runPromise(route.auth.apply(input))) }).toEqual(headers)
})

// The first row gets past its variant, since only a variant asked for by name must exist; the last
// row asks for one.
it.each([
  [{ type: "native" }, "default", "Unsupported API for p/m: native"],
  [
    { package: "@ai-sdk/openai-compatible", url: "" },
    undefined,
    "Unsupported API for p/m: aisdk:@ai-sdk/openai-compatible",
  ],
  [{ package: "@ai-sdk/openai" }, "gone", "Variant unavailable for p/m: gone"],
])("refuses %j with the variant %s", (api, variant, message) => expect(bind(api, variant)).rejects.toThrow(message))
