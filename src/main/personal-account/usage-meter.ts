// Picks the token counts out of a model's answer while it streams by, and notices the end.
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { UsageTokens } from "../../bridge/records/account.ts"
import { jsonOrNothing } from "../util/json.ts"

/** Beyond this an answer that is no stream, or one line of a stream, goes uncounted. */
const MAX_PENDING_LENGTH = 8 * 1024 * 1024

/** Most chunks have no counts or `"usage":null`, and are never parsed. */
const HAS_USAGE = /"usage"\s*:\s*\{/

const DONE = /^data: ?\[DONE\]/

const count = (record: unknown, key: string) => {
  const value = isPlainObject(record) ? record[key] : undefined
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : 0
}

/** The endpoint counts cached tokens within the prompt and reasoning within the completion; ours don't overlap. */
const toTokens = (usage: unknown): UsageTokens => {
  const details = isPlainObject(usage) ? usage : {}
  const prompt = count(usage, "prompt_tokens")
  const completion = count(usage, "completion_tokens")
  const cacheRead = count(details.prompt_tokens_details, "cached_tokens")
  const reasoning = count(details.completion_tokens_details, "reasoning_tokens")
  return {
    input: Math.max(0, prompt - cacheRead),
    output: Math.max(0, completion - reasoning),
    reasoning,
    cacheRead,
    cacheWrite: 0,
    total: count(usage, "total_tokens") || prompt + completion,
  }
}

export const createUsageMeter = (isStream: boolean) => {
  const decoder = new TextDecoder()
  let pending = ""
  let usage: unknown
  let isComplete = false

  const inspect = (text: string) => {
    isComplete ||= DONE.test(text)
    if (!HAS_USAGE.test(text)) return
    const json = jsonOrNothing(text.replace(/^data:/, ""))
    // Some servers send running totals: the last one holds.
    if (isPlainObject(json) && isPlainObject(json.usage)) usage = json.usage
  }

  return {
    add: (chunk: Uint8Array) => {
      const text = decoder.decode(chunk, { stream: true })
      pending += text
      if (isStream && text.includes("\n")) {
        const lines = pending.split("\n")
        pending = lines.pop() ?? ""
        for (const line of lines) inspect(line)
      }
      if (pending.length > MAX_PENDING_LENGTH) pending = ""
    },
    /** Whether the last event has come, whatever becomes of the connection then. */
    isComplete: () => isComplete,
    /** All zero when the endpoint reported none. */
    finish: () => {
      inspect(pending)
      return toTokens(usage)
    },
  }
}
