/*
 * Checks that the gateway's "chat.params" hook clears the output limit only if the provider, the
 * "openai/" prefix in any letter case and the reasoning flag all agree; each later row breaks one
 * of these.
 */
import { expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import { CloudflareAIGatewayAuthPlugin } from "./cloud-keys.ts"

it.each([
  ["cloudflare-ai-gateway", "OpenAI/o3", true, undefined],
  ["cloudflare-ai-gateway", "openai/gpt-4o", false, 100],
  ["cloudflare-ai-gateway", "anthropic/claude", true, 100],
  ["openrouter", "openai/o3", true, 100],
])("%s sends %s (reasoning: %s) the output limit %s", async (providerID, id, reasoning, limit) => {
  const output = { maxOutputTokens: 100, options: {} }
  const call = { model: model(id, { providerID, capabilities: { reasoning } }) }
  // The hook changes the output object in place.
  await CloudflareAIGatewayAuthPlugin()["chat.params"]?.(call as never, output as never)
  expect(output.maxOutputTokens).toBe(limit)
})
