// Compresses finished answers. Streams go out as they are written.
import { promisify } from "node:util"
import * as zlib from "node:zlib"
import * as RequestUrl from "@zodezidez/server/request-url"
import { Effect } from "effect"
import * as HttpBody from "effect/http/HttpBody"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"

type Response = HttpServerResponse.HttpServerResponse
type Request = Pick<HttpServerRequest, "method" | "url" | "headers">

/** Smaller bodies are sent as they are. */
export const THRESHOLD_BYTES = 1024
const STREAMING_PATHS = ["/event", "/global/event"]
/**
 * Exactly one segment stands for the session: "/session/ses_1/message" matches,
 * "/session/ses_1/message/2" does not. It counts for POST alone, because a GET of the same path
 * reads the finished messages.
 */
const STREAMING_POST_REGEX = /^\/session\/[^/]+\/(message|prompt_async)$/
/**
 * Finds the directive only as a whole entry of the list, in upper or lower case: "public,
 * No-Transform" matches, "x-no-transform" does not.
 */
const NO_TRANSFORM_REGEX = /(^|,)\s*no-transform\s*(,|$)/i

/**
 * These are pieces of a pattern in strings, hence the doubled backslashes. The lookahead in the
 * first keeps event streams out, and the last accepts types by their suffix, such as
 * "image/svg+xml".
 */
const compressible = [
  "text/(?!event-stream(?:;|\\s|$))[^;\\s]+",
  "application/(?:javascript|json|xml|xml-dtd|ecmascript|dart|postscript|rtf|tar|toml|wasm)",
  "application/vnd\\.(?:dart|ms-fontobject|ms-opentype)",
  "application/x-(?:httpd-php|javascript|ns-proxy-autoconfig|sh|tar|www-form-urlencoded)",
  "font/(?:otf|ttf)",
  "image/(?:bmp|vnd\\.adobe\\.photoshop|vnd\\.microsoft\\.icon|vnd\\.ms-dds|x-icon|x-ms-bmp)",
  "message/rfc822",
  "model/gltf-binary",
  "x-shader/(?:x-fragment|x-vertex)",
  "[^;\\s]+\\+(?:json|text|xml|yaml)",
]
/**
 * The closing group makes a piece match the whole type: "application/json; charset=utf-8" passes,
 * "application/jsonp" does not.
 */
const COMPRESSIBLE_CONTENT_TYPE_REGEX = new RegExp(`^\\s*(?:${compressible.join("|")})(?:;|\\s|$)`, "i")

const encoders = { gzip: promisify(zlib.gzip), deflate: promisify(zlib.deflate) }

const accepted = (header = "") => {
  const accept = header.toLowerCase()
  return accept.includes("gzip") ? "gzip" : accept.includes("deflate") ? "deflate" : undefined
}

/** The encoding in which an answer is sent; nothing when it goes out unchanged. */
export const choose = ({ method, url, headers }: Request, response: Response) => {
  const { body, headers: own } = response
  // Compressing an encoded body again would overwrite the header that names its first encoding.
  if (method === "HEAD" || own["content-encoding"] || own["transfer-encoding"]) return undefined
  // Only a body that lies in memory as a whole goes on; streams drop out here.
  if (body._tag !== "Uint8Array" || body.contentLength < THRESHOLD_BYTES) return undefined
  if (NO_TRANSFORM_REGEX.test(own["cache-control"] ?? "")) return undefined
  const path = RequestUrl.path(url)
  if (STREAMING_PATHS.includes(path) || (method === "POST" && STREAMING_POST_REGEX.test(path))) return undefined
  return COMPRESSIBLE_CONTENT_TYPE_REGEX.test(body.contentType) ? accepted(headers["accept-encoding"]) : undefined
}

/** Off the thread that serves the other requests: a long conversation takes a while. */
const compress = (response: Response, encoding: keyof typeof encoders) => {
  const { body } = response
  // The choice has ruled this out already, but the type of the body does not carry over from
  // there.
  if (body._tag !== "Uint8Array") return Effect.succeed(response)
  return Effect.map(
    Effect.promise(() => encoders[encoding](body.body)),
    (bytes) =>
      HttpServerResponse.setHeader(
        HttpServerResponse.setBody(response, HttpBody.uint8Array(bytes, body.contentType)),
        "content-encoding",
        encoding,
      ),
  )
}

/**
 * The handler runs first, and its failures pass through untouched: only a finished response
 * reaches the choice.
 */
export const compression = <E, R>(handle: Effect.Effect<Response, E, R>) =>
  Effect.flatMap(HttpServerRequest, (request) =>
    Effect.flatMap(handle, (response) => {
      const encoding = choose(request, response)
      return encoding ? compress(response, encoding) : Effect.succeed(response)
    }),
  )
