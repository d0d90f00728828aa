/*
 * Checks the gateway plugin through the hooks that it returns, with no host and no network. The
 * plugin reads the gateway's address on each call, so one plugin serves all cases while they stub
 * the environment.
 */
import type { Credential, Hooks } from "@zodezidez-ai/plugin"
import { afterEach, expect, it, vi } from "vitest"
import type { Info } from "../provider/record.ts"
import * as Testing from "../testing/provider.ts"
import { VeltoAuthPlugin } from "./zodezidez.ts"

// Without this the address of one case would still be set in the next.
afterEach(() => vi.unstubAllEnvs())

const { auth, provider } = (await VeltoAuthPlugin(undefined as never)) as Required<Hooks>
const own = Testing.model("own", { npm: "own-package", url: "http://own" })
/**
 * `own` must come through unchanged, while the blanks of `bare` get filled in.
 */
const info = { models: { own, bare: Testing.model("bare", { npm: "" }) } } as unknown as Info
const models = async () => Object.values(await provider.models!(info, {})).map(({ api }) => api)
const load = async (credential: Credential) => auth.loader!(async () => credential, info)

it("sends a stored key to the gateway, and models that name no other address", async () => {
  vi.stubEnv("ZODEZIDEZ_GATEWAY_URL", "http://gateway/")
  expect(await models()).toEqual([own.api, { id: "bare", npm: "@ai-sdk/openai-compatible", url: "http://gateway/v1" }])
  expect(await load({ type: "api", key: "k" })).toEqual({ baseURL: "http://gateway/v1", apiKey: "k" })
  expect(await load({ type: "oauth", refresh: "r", access: "a", expires: 0 })).toEqual({})
})

it("keeps a key below the path of the gateway's address", async () => {
  vi.stubEnv("ZODEZIDEZ_GATEWAY_URL", "http://shared/team")
  expect(await load({ type: "api", key: "k" })).toEqual({ baseURL: "http://shared/team/v1", apiKey: "k" })
})

it("goes nowhere with a key when the gateway has no address", async () => {
  vi.stubEnv("ZODEZIDEZ_GATEWAY_URL", undefined)
  // Listing still works without a gateway: `bare` gets an empty address, and only loading a key
  // throws.
  expect((await models())[1]?.url).toBe("")
  await expect(load({ type: "api", key: "k" })).rejects.toThrow("ZODEZIDEZ_GATEWAY_URL is not set")
})

// Blanks alone are trimmed to an empty string, which counts as no key.
it.each([
  ["  k ", { type: "success", key: "k" }],
  ["  ", { type: "failed" }],
  [undefined, { type: "failed" }],
])("makes of the answer %j %j", async (key, result) => {
  expect(await auth.methods[0]?.authorize?.(key === undefined ? {} : { key })).toEqual(result)
})
