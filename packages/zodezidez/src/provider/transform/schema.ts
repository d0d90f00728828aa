// Rewrites a tool's input schema into the dialect that the model's provider accepts. The given schema stays as it is.

import { mapValues } from "@zodezidez/core/util/merge"
import type { JsonSchema } from "@zodezidez/llm/schema/ids"
import type { Model } from "../record.ts"
import { sanitizeGemini } from "./gemini-schema.ts"
import { isNode } from "./json-schema.ts"
import { sanitizeOpenAISchema } from "./openai-schema.ts"

/** A model may be of several kinds, so each rewriting starts from the result of the one before. */
export const schema = ({ providerID, api }: Model, original: JsonSchema): JsonSchema => {
  let result: unknown = original
  if (api.npm === "@ai-sdk/openai" || api.npm === "@ai-sdk/azure") result = sanitizeOpenAISchema(result)
  if (providerID === "moonshotai" || api.id.toLowerCase().includes("kimi")) result = sanitizeMoonshot(result)
  if (providerID === "google" || api.id.includes("gemini")) result = sanitizeGemini(result)
  return isNode(result) ? result : original
}

/** Nothing may stand beside a reference, and a list has one schema for all its items. */
const sanitizeMoonshot = (node: unknown): unknown => {
  if (Array.isArray(node)) return node.map(sanitizeMoonshot)
  if (!isNode(node)) return node
  if (typeof node.$ref === "string") return { $ref: node.$ref }
  const result = mapValues(node, sanitizeMoonshot)
  return Array.isArray(result.items) ? { ...result, items: result.items[0] ?? {} } : result
}
