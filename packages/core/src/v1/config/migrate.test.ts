/*
 * Feeds first-generation documents to `read` as JSON text and compares the outcome with the
 * second-generation shape. A table covers one or more sections per case, and a longer test follows
 * a provider through its models, prices and limits. Going through `read` means that recognizing
 * the old generation and decoding the migrated value are tested along with the mapping. Values
 * called "lost" must not turn up in the result.
 */
import { Result } from "effect"
import { expect, it } from "vitest"
import { read } from "../../config.ts"

/**
 * Takes its arguments in the order in which the nested keys of a permission are read: action,
 * resource, effect.
 */
const rule = (action: string, resource: string, effect: string) => ({ action, resource, effect })
/**
 * A failed read throws here, so a test stops with the reason instead of comparing a failure with
 * the expected document.
 */
const migrated = (document: object) => Result.getOrThrow(read(JSON.stringify(document)))

// Several cases hold a conflict. The switches in `tools` come before the written rule. `mode.plan`
// replaces `agent.plan` whole, so the prompt is gone. The agent's own temperature of 0.2 beats the
// 1 in its options. An MCP entry with only `enabled` leaves `servers` empty, yet the time-out
// keeps the section alive.
it.each([
  [{ permission: "allow" }, { permissions: [rule("*", "*", "allow")] }],
  [
    { permission: { write: { "a/*": "ask" } }, tools: { write: false, bash: true } },
    { permissions: [rule("edit", "*", "deny"), rule("bash", "*", "allow"), rule("write", "a/*", "ask")] },
  ],
  [
    {
      agent: { plan: { prompt: "Lost" }, a: { temperature: 0.2, options: { temperature: 1, seed: 7 }, disable: true } },
      mode: { plan: { maxSteps: 2 } },
    },
    {
      agents: {
        plan: { mode: "primary", steps: 2 },
        a: { request: { body: { temperature: 0.2, seed: 7 } }, disabled: true },
      },
    },
  ],
  [
    {
      snapshot: false,
      mcp: { off: { enabled: false } },
      experimental: { mcp_timeout: 3000 },
      compaction: { tail_turns: 1 },
    },
    { snapshots: false, mcp: { timeout: { request: 3000 }, servers: {} }, compaction: { keep: {} } },
  ],
  [
    { autoshare: true, mcp: { a: { type: "remote", url: "u", enabled: false, timeout: 5, oauth: { clientId: "c" } } } },
    {
      share: "auto",
      mcp: {
        servers: {
          a: { type: "remote", url: "u", disabled: true, timeout: { request: 5 }, oauth: { client_id: "c" } },
        },
      },
    },
  ],
  [
    {
      plugin: ["a", ["b", { c: 1 }]],
      skills: { urls: ["u"], paths: ["p"] },
      reference: { r: "./r" },
      providers: { lost: {} },
    },
    { plugins: ["a", { package: "b", options: { c: 1 } }], skills: ["p", "u"], references: { r: "./r" } },
  ],
  [
    { provider: { p: { api: "lost", options: { apiKey: "k" } } } },
    { providers: { p: { request: { body: { apiKey: "k" } } } } },
  ],
])("migrates %j", (document, expected) => {
  // The order of the rules in `permissions` counts, since `toEqual` compares arrays by position.
  expect(migrated(document)).toEqual(expected)
})

it("migrates a provider with its models", () => {
  // The limits have a fraction and a number far too large, to exercise both the cutting and the
  // clamping. Model `b` names a package of its own, which must win over the provider's.
  const models = {
    a: {
      ...{ id: "real", tool_call: true, status: "deprecated", limit: { context: 128_000.7, output: 1e30 } },
      cost: { input: 1, output: 2, context_over_200k: { input: 3, output: 4, cache_read: 5 } },
      variants: { high: { disabled: false, reasoningEffort: "high" }, low: { disabled: true } },
    },
    b: { provider: { npm: "@ai-sdk/groq" }, options: { reasoningEffort: "low" } },
  }
  // Two addresses compete here; the one in `api` must win over `baseURL`.
  const p = { npm: "@ai-sdk/openai", api: "https://api", options: { baseURL: "https://lost", apiKey: "k" }, models }
  // For this package the key moves into the `Authorization` header, so no body is expected on the
  // provider.
  expect(migrated({ provider: { p } }).providers?.p).toEqual({
    api: { type: "aisdk", package: "@ai-sdk/openai", url: "https://api", settings: {} },
    request: { headers: { Authorization: "Bearer k" } },
    models: {
      a: {
        api: { id: "real" },
        capabilities: { tools: true, input: [], output: [] },
        variants: [{ id: "high", body: { reasoning: { effort: "high" } } }],
        cost: [
          { input: 1, output: 2, cache: {} },
          { tier: { type: "context", size: 200_000 }, input: 3, output: 4, cache: { read: 5 } },
        ],
        disabled: true,
        limit: { context: 128_000, output: Number.MAX_SAFE_INTEGER },
      },
      b: {
        api: { type: "aisdk", package: "@ai-sdk/groq", settings: {} },
        request: { body: { reasoning_effort: "low" } },
      },
    },
  })
})
