/*
 * Checks what the user reads after a failed model call and whether the call may be repeated.
 * Failures come in two forms: as a refused HTTP call, built by `failure` from neutral defaults,
 * and as an event in a stream. `routed` puts an answer as JSON text inside another JSON body, so
 * those cases need two rounds of parsing. The last test takes its error from a scripted Copilot
 * stream, which ties the parser to what that stream really hands on.
 */
import { streamed } from "@zodezidez/core/github-copilot/testing/scripted"
import { describe, expect, it } from "vitest"
import { message, parseAPICallError, parseStreamError } from "./error.ts"

type Failure = Parameters<typeof message>[0]
/**
 * `isRetryable` is false unless a case sets it, which matters for status 500: `parseAPICallError`
 * reports a final 500 as 200, unless it is a template refusal.
 */
const failure = (given: Partial<Failure>): Failure => ({ message: "", url: "", isRetryable: false, ...given })

/** As a router passes a provider's answer on. */
const routed = (answer: object) =>
  JSON.stringify({ error: { message: "Provider returned error", metadata: { raw: JSON.stringify(answer) } } })

describe("the message of a refused call", () => {
  // The message equals the standard words for status 400, so it tells nothing beyond the status,
  // and `message` turns to the body for a reason.
  const badRequest = { message: "Bad Request", statusCode: 400 }
  // With no message from the SDK, the body comes first, then the status in words, then a fixed
  // text; 599 has no standard words. A reason from the body is appended only if the message
  // doesn't contain it yet, so "[Vendor] No x" stays as it is.
  it.each<[string, Partial<Failure>, string]>([
    ["is the body's when the SDK has none", { responseBody: "full", statusCode: 500 }, "full"],
    ["is the status in words when there is no body", { statusCode: 500 }, "Internal Server Error"],
    ["is never empty", { statusCode: 599 }, "Unknown error"],
    ["is the SDK's own when it says more than the status", { ...badRequest, message: "No", responseBody: "{}" }, "No"],
    [
      "takes the reason from the body",
      { ...badRequest, responseBody: '{"message":"too hot"}' },
      "Bad Request: too hot",
    ],
    ["also from its error", { ...badRequest, responseBody: '{"error":{"message":"x"}}' }, "Bad Request: x"],
    ["or from a plain one", { ...badRequest, responseBody: '{"error":"x"}' }, "Bad Request: x"],
    ["shows a body that it can't read", { ...badRequest, responseBody: "{oops " }, "Bad Request: {oops"],
    ["also from a list", { ...badRequest, responseBody: '[{"error":{"message":"x"}}]' }, "Bad Request: x"],
    [
      "adds what a router's provider has said",
      { message: "Provider returned error", statusCode: 400, responseBody: routed({ error: { message: "x" } }) },
      "Provider returned error: x",
    ],
    [
      "says nothing twice",
      { message: "[Vendor] No x", statusCode: 400, responseBody: routed({ error: { message: "No x" } }) },
      "[Vendor] No x",
    ],
    ["leaves out a web page", { ...badRequest, responseBody: " <!DOCTYPE html>…" }, "Bad Request"],
    [
      "explains a gateway's page",
      { message: "Unauthorized", statusCode: 401, responseBody: "<html>…" },
      "Unauthorized: request was blocked by a gateway or proxy. Your authentication token may be missing or expired — try running `zodezidez auth login <your provider URL>` to re-authenticate.",
    ],
  ])("%s", (_, given, expected) => {
    expect(message(failure(given))).toBe(expected)
  })
})

// An overflow is recognised by its text, by status 413 or by the code in the body, also when a
// router has wrapped the answer. A template refusal arrives as a retryable 500 and must become a
// final 400, since the same request would fail again. Status 404 may be retried only for provider
// ids that start with "openai".
it.each<[string, Partial<Failure>, object]>([
  ["any", { message: "prompt is too long" }, { type: "context_overflow" }],
  ["any", { message: "No", statusCode: 413 }, { type: "context_overflow" }],
  [
    "any",
    { message: "No", responseBody: '{"error":{"code":"context_length_exceeded"}}' },
    { type: "context_overflow" },
  ],
  ["any", { message: "No", responseBody: routed({ message: "prompt is too long" }) }, { type: "context_overflow" }],
  [
    "any",
    { message: "No", statusCode: 500, isRetryable: true, responseBody: '{"error":{"message":"-\\nWhile executing"}}' },
    { statusCode: 400, isRetryable: false },
  ],
  ["openai", { message: "No", statusCode: 404 }, { type: "api_error", isRetryable: true }],
  ["openai", { message: "No", statusCode: 400 }, { isRetryable: false }],
  ["any", { message: "No", statusCode: 404, url: "/chat" }, { isRetryable: false, metadata: { url: "/chat" } }],
])("reads a refusal of provider %s: %j", (providerID, given, expected) => {
  expect(parseAPICallError({ providerID, error: failure(given) })).toMatchObject(expected)
})

// Both cases have status 429, the same text and a retryable verdict from the SDK, so the code
// alone makes the difference.
it.each<[string | number, boolean]>([
  ["insufficient_quota", false],
  [429, true],
])("may ask again after too many requests with the code %s: %s", (code, isRetryable) => {
  const answer = { error: { code, message: "You exceeded your current quota, please check your plan" } }
  // The code must be found in a plain body, in a list and inside a router's answer. If one shape
  // were missed, a used-up quota would count as retryable there.
  for (const responseBody of [JSON.stringify(answer), JSON.stringify([answer]), routed(answer)]) {
    const error = failure({ message: "No", statusCode: 429, isRetryable: true, responseBody })
    expect(parseAPICallError({ providerID: "any", error })).toMatchObject({ isRetryable })
  }
})

describe("an error in the stream", () => {
  // Leaves the `message` key out when none is given, so that the parser's fallback texts come into
  // play.
  const event = (code: string, message?: string) => ({ type: "error", error: { code, ...(message && { message }) } })
  // An event may come as a record, as JSON text, or as JSON text in the `message` of another
  // record. An unknown code, a record without the type "error" and text that isn't JSON give
  // undefined, which tells the caller that the error is of no known kind.
  it.each<[unknown, object | undefined]>([
    [event("context_length_exceeded"), { type: "context_overflow" }],
    [event("insufficient_quota"), { isRetryable: false }],
    [event("server_error"), { isRetryable: true, message: "Server error.", responseBody: expect.any(String) }],
    [event("server_is_overloaded", "Busy"), { isRetryable: true, message: "Busy" }],
    [JSON.stringify(event("server_error")), { isRetryable: true }],
    [{ message: JSON.stringify(event("invalid_prompt")) }, { isRetryable: false, message: "Invalid prompt." }],
    [event("other"), undefined],
    [{ error: { code: "server_error" } }, undefined],
    ["server_error", undefined],
    [undefined, undefined],
  ])("%j gives %j", (value, expected) => {
    const parsed = parseStreamError(value)
    if (expected) expect(parsed).toMatchObject(expected)
    else expect(parsed).toBeUndefined()
  })
})

// The first event keeps code and message under `response.error`, the second at its top level. Both
// must end as the same retryable failure.
it.each([
  { type: "response.failed", response: { error: { code: "server_error", message: "Broken" } } },
  { type: "error", code: "server_error", message: "Broken", sequence_number: 1 },
])("reads the event $type of a Copilot response", async (failed) => {
  // If the stream yields no error part, `part?.error` is undefined, the parser returns undefined
  // and the match fails, so a lost error can't pass unnoticed.
  const part = (await streamed("responses", [failed])).find((part) => part.type === "error")
  expect(parseStreamError(part?.error)).toMatchObject({ isRetryable: true, message: "Broken" })
})
