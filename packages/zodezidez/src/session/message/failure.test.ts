/*
 * Runs failures of many shapes through `fromError` and checks the name and data of the plain error
 * that comes out. A table pairs each failure with what is expected of it; small builders make
 * those that need nesting, such as a system error inside a `TypeError` inside an SDK error. The
 * table runs without the `aborted` flag, and one separate call at the end sets it.
 */
import { APICallError, JSONParseError, LoadAPIKeyError, TypeValidationError } from "@ai-sdk/provider"
import { classify } from "@zodezidez/llm/route/http-failure"
import { HttpContext, HttpRequestDetails, HttpResponseDetails, LLMError } from "@zodezidez/llm/schema/errors"
import { expect, it } from "vitest"
import { HeaderTimeoutError, ResponseStreamError } from "../../provider/error.ts"
import { fromError } from "./failure.ts"

const context = { providerID: "provider" }
/**
 * The given fields are spread last, so a case can add a status, a cause or its own `isRetryable`
 * to the same basic SDK error.
 */
const answer = (fields: object) =>
  new APICallError({ message: "Refused", url: "http://provider", requestBodyValues: {}, ...fields })
/**
 * The code sits on the cause and not on the `TypeError` itself, so it is found only by following
 * `cause`. Wrapped in `answer`, it lies two levels down.
 */
const broken = (code: string) =>
  new TypeError("terminated", { cause: Object.assign(new Error("inner"), { code, syscall: "read" }) })

/** As the model client library fails. */
const refused = (status: number, body: string) => {
  // `refusedAnswer` reads the address from this request and the status and headers from the
  // response, and gives up when the response is missing.
  const request = new HttpRequestDetails({ method: "POST", url: "http://provider", headers: {} })
  const http = new HttpContext({ request, response: new HttpResponseDetails({ status, headers: {} }), body })
  // The library's own `classify` makes the reason from the status, so the test depends on the
  // shape that the library really gives it, `http` included.
  return new LLMError({ module: "RequestExecutor", method: "execute", reason: classify(status, http) })
}

it("tells what a model call failed with", () => {
  const overflow = { type: "error", error: { code: "context_length_exceeded" } }
  // An object that holds itself makes `JSON.stringify` throw, which leads into the fallback of
  // `toJson`.
  const circular: Record<string, unknown> = {}
  circular.self = circular
  // The expected data may be partial, because `toMatchObject` ignores fields that a case doesn't
  // list. An empty object therefore checks little more than the name.
  const cases: ReadonlyArray<readonly [failure: unknown, name: string, data: object]> = [
    [new DOMException("Aborted", "AbortError"), "MessageAbortedError", { message: "Aborted" }],
    [{ name: "MessageOutputLengthError", data: {} }, "MessageOutputLengthError", {}],
    [new LoadAPIKeyError({ message: "No key" }), "ProviderAuthError", { providerID: "provider", message: "No key" }],
    [
      { code: "ECONNRESET" },
      "APIError",
      { message: "Connection reset by server", isRetryable: true, metadata: { code: "ECONNRESET", syscall: "" } },
    ],
    [
      answer({ cause: broken("ECONNRESET") }),
      "APIError",
      { message: "Connection reset by server", metadata: { syscall: "read", message: "inner" } },
    ],
    [broken("Z_DATA_ERROR"), "APIError", { message: "Response decompression failed", isRetryable: true }],
    [
      new HeaderTimeoutError(50),
      "APIError",
      { isRetryable: true, metadata: { code: "ProviderHeaderTimeoutError", timeoutMs: "50" } },
    ],
    [
      new ResponseStreamError("SSE read timed out"),
      "APIError",
      { message: "SSE read timed out", isRetryable: true, metadata: { code: "ProviderResponseStreamError" } },
    ],
    [answer({ statusCode: 413 }), "ContextOverflowError", { message: "Refused" }],
    [answer({ statusCode: 503 }), "APIError", { statusCode: 503, isRetryable: true }],
    [answer({ statusCode: 500, isRetryable: false }), "APIError", { statusCode: 200, isRetryable: false }],
    [
      refused(402, '{"error":{"message":"You can only afford 500"}}'),
      "APIError",
      { message: "Payment Required: You can only afford 500", statusCode: 402, isRetryable: false },
    ],
    [new RangeError("Boom"), "UnknownError", { message: "Boom" }],
    [overflow, "ContextOverflowError", { message: "Input exceeds context window of this model" }],
    [{ message: "Stopped", code: 500 }, "APIError", { message: "Stopped", statusCode: 200 }],
    [{ message: "prompt is too long" }, "ContextOverflowError", {}],
    [
      { message: "Provider returned error", metadata: { raw: '{"error":"Cold"}' } },
      "APIError",
      { message: "Provider returned error: Cold" },
    ],
    [
      new TypeValidationError({ value: { odd: true }, cause: "No" }),
      "UnknownError",
      { message: expect.stringContaining("odd") },
    ],
    [
      new JSONParseError({ text: "Internal Server Error", cause: new SyntaxError("Unexpected token") }),
      "APIError",
      { message: "Internal Server Error", statusCode: 200 },
    ],
    ["plain", "UnknownError", { message: '"plain"' }],
    [undefined, "UnknownError", { message: "undefined" }],
    [circular, "UnknownError", {}],
  ]
  for (const [failure, name, data] of cases) expect(fromError(failure, context)).toMatchObject({ name, data })
  // The same kind of failure as `Z_DATA_ERROR` above, but after a stop by the user it counts as
  // aborted, with the inner error's message instead of the text about decompression.
  const stopped = fromError(broken("Z_BUF_ERROR"), { ...context, aborted: true })
  expect(stopped).toEqual({ name: "MessageAbortedError", data: { message: "inner" } })
})
