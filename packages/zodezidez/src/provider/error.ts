// Reads what providers say when a model call fails: as an HTTP answer, or as an event in a stream that had begun well.
import { STATUS_CODES } from "node:http"
import type { APICallError } from "@ai-sdk/provider"
import * as Address from "@zodezidez/core/provider/addresses"
import { isContextOverflow, isTemplateRefusal, ownRefusal } from "@zodezidez/core/util/refusal"
import { isRecord } from "@zodezidez/llm/utils/record"
import { Predicate } from "effect"

export { ResponseStreamError } from "@zodezidez/core/provider/response-stream-error"
export { HeaderTimeoutError } from "@zodezidez/core/provider/sdk/limits"

export type ParsedError =
  | { readonly type: "context_overflow"; readonly message: string; readonly responseBody?: string | undefined }
  | {
      readonly type: "api_error"
      readonly message: string
      readonly statusCode?: number | undefined
      readonly isRetryable: boolean
      readonly responseHeaders?: Record<string, string> | undefined
      readonly responseBody?: string | undefined
      readonly metadata?: Record<string, string> | undefined
    }

type Failure = Pick<APICallError, "message" | "url" | "statusCode" | "responseHeaders" | "responseBody" | "isRetryable">

type Fields = Readonly<Record<string, unknown>>

/** The record that a value is or, for a text, holds. */
export const json = (value: unknown): Fields | undefined => {
  if (typeof value !== "string") return isRecord(value) ? value : undefined
  try {
    const parsed: unknown = JSON.parse(value)
    return Predicate.isObjectOrArray(parsed) ? (parsed as Fields) : undefined
  } catch {
    return undefined
  }
}

const errorOf = (body: Fields | undefined): Fields => (isRecord(body?.error) ? body.error : {})

const isPage = (body: string) => /^\s*<(?:!doctype|html)/i.test(body)

const GATEWAY_HINTS = new Map([
  [
    401,
    "Unauthorized: request was blocked by a gateway or proxy. Your authentication token may be missing or expired — try running `zodezidez auth login <your provider URL>` to re-authenticate.",
  ],
  [
    403,
    "Forbidden: request was blocked by a gateway or proxy. You may not have permission to access this resource — check your account and provider settings.",
  ],
])

/** What the user gets to read. The SDK often knows only the status, or a router's word; then the body has the reason. */
export const message = ({ message, statusCode, responseBody }: Failure): string => {
  const reason = statusCode === undefined ? undefined : STATUS_CODES[statusCode]
  if (!message) return (responseBody || reason || "Unknown error").trim()
  if (!responseBody) return message.trim()
  const own = ownRefusal(responseBody)
  if (own === responseBody && statusCode !== undefined && message !== reason) return message.trim()

  const body = json(own)
  const told = body?.message || (typeof body?.error === "string" && body.error) || errorOf(body).message
  if (typeof told === "string" && told) return (message.includes(told) ? message : `${message}: ${told}`).trim()
  if (isPage(own)) return GATEWAY_HINTS.get(statusCode ?? 0) ?? message.trim()
  return `${message}: ${own}`.trim()
}

export const parseAPICallError = ({
  providerID,
  error,
}: {
  readonly providerID: string
  readonly error: Failure
}): ParsedError => {
  const { url, responseHeaders, responseBody } = error
  const isRefused = error.statusCode === 500 && isTemplateRefusal(responseBody ?? "")
  const isRetryable = error.isRetryable && !isRefused
  // The package for Anthropic makes a final 500 of an error that begins the stream. A real one is never final.
  const ownStatus = error.statusCode === 500 && !error.isRetryable ? 200 : error.statusCode
  const statusCode = isRefused ? 400 : ownStatus
  const text = message(error)
  const { code } = errorOf(json(responseBody && ownRefusal(responseBody)))
  if (isContextOverflow(text) || statusCode === 413 || code === "context_length_exceeded") {
    return { type: "context_overflow", message: text, responseBody }
  }
  return {
    type: "api_error",
    message: text,
    statusCode,
    // An account that is used up has the status of one that asks too often. OpenAI says "not found" of models that are
    // there a moment later.
    isRetryable:
      code !== "insufficient_quota" && (isRetryable || (providerID.startsWith("openai") && statusCode === 404)),
    responseHeaders,
    responseBody,
    ...(url && { metadata: { url } }),
  }
}

/** An error that came with status 200, as the whole answer or as an event; nothing when it says nothing. */
export const toldFailure = (answer: unknown, url = ""): Failure | undefined => {
  const fields = json(answer)
  const body = fields?.error ? fields : { error: fields }
  const message = isRecord(body.error) ? body.error.message : body.error
  if (typeof message !== "string" || !message) return undefined
  return { message, url, statusCode: 200, responseBody: JSON.stringify(body), isRetryable: false }
}

/** The error that a stream brought; nothing when it is of no known kind. */
export const parseStreamError = (value: unknown): ParsedError | undefined => {
  const raw = json(value)
  const body = typeof raw?.message === "string" ? (json(raw.message) ?? raw) : raw
  if (body?.type !== "error") return undefined

  // An error event of the Responses API may have its code and message at the top.
  const { code, message } = isRecord(body.error) ? body.error : body
  const responseBody = JSON.stringify(body)
  const failure = (isRetryable: boolean, text: string): ParsedError => ({
    type: "api_error",
    message: text,
    statusCode: 200,
    isRetryable,
    responseBody,
  })
  const told = (fallback: string) => (typeof message === "string" && message) || fallback
  switch (code) {
    case "context_length_exceeded":
      return { type: "context_overflow", message: "Input exceeds context window of this model", responseBody }
    case "insufficient_quota":
      return failure(false, "Quota exceeded. Check your plan and billing details.")
    case "usage_not_included":
      return failure(false, `To use Codex with your ChatGPT plan, upgrade to Plus: ${Address.chatgptPlans()}.`)
    case "invalid_prompt":
      return failure(false, told("Invalid prompt."))
    case "server_is_overloaded":
    case "server_error":
      return failure(true, told("Server error."))
    default:
      return undefined
  }
}
