/*
 * Checks the choice of an encoding apart from the compression itself. The first table hands
 * made-up requests and answers to the choice and compares the encoding that it names; the second
 * runs the whole middleware on one answer and unpacks the bytes that come out.
 */
import { gunzipSync, inflateSync } from "node:zlib"
import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { expect, it } from "vitest"
import { choose, compression } from "./compression.ts"

const request = (accept?: string, method = "GET", url = "/x") =>
  ({ method, url, headers: accept ? { "accept-encoding": accept } : {} }) as unknown as HttpServerRequest

/**
 * The text is plain ASCII, so the size is also the number of bytes that the threshold is compared
 * with.
 */
const answer = (contentType = "application/json", size = 2048, headers = {}) =>
  HttpServerResponse.text("x".repeat(size), { contentType, headers })

// The last column is undefined where the answer goes out unchanged. The threshold itself still
// counts as long enough: 1024 bytes are compressed, 1023 are not.
it.each([
  ["a long answer", request("deflate, gzip;q=0"), answer(), "gzip"],
  ["for a client without gzip", request("br, deflate"), answer(), "deflate"],
  ["for a client that knows only others", request("br"), answer(), undefined],
  ["for a client that says nothing", request(), answer(), undefined],
  ["just long enough", request("gzip"), answer("application/json", 1024), "gzip"],
  ["too short", request("gzip"), answer("application/json", 1023), undefined],
  ["headers only", request("gzip", "HEAD"), answer(), undefined],
  ["compressed already", request("gzip"), answer("text/plain", 2048, { "content-encoding": "br" }), undefined],
  [
    "not to be touched",
    request("gzip"),
    answer("text/plain", 2048, { "cache-control": "public, No-Transform" }),
    undefined,
  ],
  ["an event stream", request("gzip", "GET", "/event?directory=a"), answer(), undefined],
  ["a prompt", request("gzip", "POST", "/session/ses_1/message"), answer(), undefined],
  ["the messages", request("gzip", "GET", "/session/ses_1/message"), answer(), "gzip"],
  ["events", request("gzip"), answer("text/event-stream"), undefined],
  ["text", request("gzip"), answer("text/x-diff; charset=utf-8"), "gzip"],
  ["a photograph", request("gzip"), answer("image/png"), undefined],
  ["a drawing", request("gzip"), answer("image/svg+xml"), "gzip"],
  ["another form of JSON", request("gzip"), answer("application/ld+json"), "gzip"],
])("%s", (_, request, response, encoding) => {
  expect(choose(request, response)).toBe(encoding)
})

it.each([
  ["gzip", gunzipSync],
  ["deflate", inflateSync],
])("sends what was meant as %s", async (encoding, decode) => {
  // The middleware takes the request from its context, so the test has to provide one before the
  // effect can run.
  const handled = Effect.provideService(compression(Effect.succeed(answer())), HttpServerRequest, request(encoding))
  const { body, headers } = await Effect.runPromise(handled)
  if (body._tag !== "Uint8Array") throw new Error("no bytes")
  expect(decode(body.body).toString()).toBe("x".repeat(2048))
  // The length has to be that of the compressed bytes: with the old 2048 a client would wait for
  // bytes that never come.
  expect(headers).toMatchObject({ "content-encoding": encoding, "content-length": `${body.body.length}` })
})
