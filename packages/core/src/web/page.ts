// Fetches one web page or file for the model, for the tools of both generations.
import { Effect } from "effect"
import { type HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import { collectBoundedResponseBody } from "./body.ts"

/**
 * Makes 5,242,880 bytes. The error text in readBody states the limit in words, so change both
 * together.
 */
export const MAX_RESPONSE_BYTES = 5 * 1024 * 1024
export const DEFAULT_TIMEOUT_SECONDS = 30
export const MAX_TIMEOUT_SECONDS = 120

export type Format = "text" | "markdown" | "html"
type Response = HttpClientResponse.HttpClientResponse

/**
 * The wanted format has the highest weight, and the others follow with lower ones, so a server
 * without it can still answer. The Record type demands an entry for each Format.
 */
const acceptHeader: Record<Format, string> = {
  markdown: "text/markdown;q=1.0, text/x-markdown;q=0.9, text/plain;q=0.8, text/html;q=0.7, */*;q=0.1",
  text: "text/plain;q=1.0, text/markdown;q=0.9, text/html;q=0.8, */*;q=0.1",
  html: "text/html;q=1.0, application/xhtml+xml;q=0.9, text/plain;q=0.8, text/markdown;q=0.7, */*;q=0.1",
}

const browser =
  "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/143.0.0.0 Safari/537.36"

/**
 * Both signs are needed: a 403 without this header is an ordinary refusal and isn't tried again.
 */
const isCloudflareChallenge = ({ status, headers }: Response) =>
  status === 403 && headers["cf-mitigated"] === "challenge"

/** Fails for every status but those of success. */
export const request = Effect.fnUntraced(function* <E, R>(
  client: HttpClient.HttpClient.With<E, R>,
  url: string,
  format: Format,
) {
  // Both attempts differ only in the agent they name.
  const send = (agent: string) =>
    client.execute(
      HttpClientRequest.get(url, {
        headers: { "User-Agent": agent, Accept: acceptHeader[format], "Accept-Language": "en-US,en;q=0.9" },
      }),
    )
  // The status isn't checked yet, because a challenge arrives as a 403 and must be seen before
  // filterStatusOk fails on it. At most two requests are sent.
  const response = yield* send(browser)
  // Some sites turn away what claims to be a browser and isn't, but not what says its name.
  return yield* HttpClientResponse.filterStatusOk(isCloudflareChallenge(response) ? yield* send("zodezidez") : response)
})

export const readBody = (response: Response) =>
  collectBoundedResponseBody(response, MAX_RESPONSE_BYTES, () => new Error("Response too large (exceeds 5MB limit)"))

/**
 * Cuts off parameters: "Text/HTML; charset=utf-8" becomes "text/html".
 */
export const mediaType = (contentType: string) => contentType.split(";")[0]!.trim().toLowerCase()

/** Only HTML is converted. */
export const convert = (body: Uint8Array, contentType: string, format: Format): Effect.Effect<string, Error> => {
  // Decodes as UTF-8; invalid bytes become replacement characters and don't throw.
  const text = new TextDecoder().decode(body)
  if (format === "html" || !contentType.toLowerCase().includes("text/html")) return Effect.succeed(text)
  // Loaded on demand, so the HTML parser costs nothing until a page needs converting.
  return Effect.flatMap(
    Effect.promise(() => import("./html.ts")),
    ({ toMarkdown, toText }) => (format === "markdown" ? toMarkdown(text) : Effect.sync(() => toText(text))),
  )
}
