// The tool that reads one web page or file by its address.

import { Effect, Schema } from "effect"
import { HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import { isImageAttachment } from "../util/media.ts"
import * as Tool from "./tool.ts"
import { readBody } from "./webfetch/body.ts"

export { MAX_RESPONSE_SIZE } from "./webfetch/body.ts"

const DEFAULT_TIMEOUT = 30
const MAX_TIMEOUT = 120

const description = `- Fetches the content of a URL
- Takes a URL and, if you like, a format
- Converts the content to the requested format, markdown by default
- Returns the content in that format
- Use this tool to retrieve and analyse web content

Usage notes:
  - If another tool is present that fetches web pages better or is made for the task at hand, prefer that tool
  - The URL must be fully formed and valid
  - HTTP URLs will be upgraded to HTTPS
  - Format options: "markdown" (default), "text" or "html"
  - This tool is read-only and changes no files
  - Results may be summarised when the content is very large`

const Parameters = Schema.Struct({
  url: Schema.String.annotate({ description: "The URL to fetch content from" }),
  format: Schema.Literals(["text", "markdown", "html"])
    .annotate({
      description: "The format to return the content in (text, markdown, or html). Defaults to markdown.",
    })
    .pipe(Schema.withDecodingDefaultKey(Effect.succeed("markdown" as const))),
  timeout: Schema.optional(Schema.Finite.annotate({ description: "Optional timeout in seconds (max 120)" })),
})
type Format = (typeof Parameters.Type)["format"]

const accept: Record<Format, string> = {
  markdown: "text/markdown;q=1.0, text/x-markdown;q=0.9, text/plain;q=0.8, text/html;q=0.7, */*;q=0.1",
  text: "text/plain;q=1.0, text/markdown;q=0.9, text/html;q=0.8, */*;q=0.1",
  html: "text/html;q=1.0, application/xhtml+xml;q=0.9, text/plain;q=0.8, text/markdown;q=0.7, */*;q=0.1",
}

const browser =
  "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/143.0.0.0 Safari/537.36"

const mediaType = (contentType: string) => contentType.split(";")[0]!.trim().toLowerCase()

const convert = (text: string, contentType: string, format: Format): Effect.Effect<string, Error> => {
  if (format === "html" || !contentType.toLowerCase().includes("text/html")) return Effect.succeed(text)
  return Effect.flatMap(
    Effect.promise(() => import("./webfetch/html.ts")),
    ({ toMarkdown, toText }) => (format === "markdown" ? toMarkdown(text) : Effect.sync(() => toText(text))),
  )
}

export const WebFetchTool = Tool.define(
  "webfetch",
  Effect.gen(function* () {
    const client = yield* HttpClient.HttpClient

    const request = Effect.fnUntraced(function* (url: string, format: Format) {
      const send = (agent: string) =>
        client.execute(
          HttpClientRequest.get(url, {
            headers: { "User-Agent": agent, Accept: accept[format], "Accept-Language": "en-US,en;q=0.9" },
          }),
        )
      const response = yield* send(browser)
      // Some sites turn away what claims to be a browser and isn't, but not what says its name.
      const isChallenge = response.status === 403 && response.headers["cf-mitigated"] === "challenge"
      return yield* HttpClientResponse.filterStatusOk(isChallenge ? yield* send("zodezidez") : response)
    })

    const fetch = Effect.fnUntraced(function* (url: string, format: Format) {
      const response = yield* request(url, format)
      const body = yield* readBody(response)
      const contentType = response.headers["content-type"] ?? ""
      const title = `${url} (${contentType})`
      const mime = mediaType(contentType)
      if (isImageAttachment(mime)) {
        const picture = { type: "file" as const, mime, url: `data:${mime};base64,${body.toString("base64")}` }
        return { title, output: "Image fetched successfully", metadata: {}, attachments: [picture] }
      }
      const output = yield* convert(new TextDecoder().decode(body), contentType, format)
      return { title, output, metadata: {} }
    })

    const execute = Effect.fn("WebFetchTool.execute")(function* (
      { url, format, timeout = DEFAULT_TIMEOUT }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      if (!/^https?:\/\//.test(url)) {
        return yield* Tool.fail("URL must start with http:// or https://")
      }
      yield* context.ask({ permission: "webfetch", patterns: [url], always: ["*"], metadata: { url, format, timeout } })
      const fetched = Effect.timeoutOrElse(fetch(url, format), {
        duration: Math.min(timeout, MAX_TIMEOUT) * 1000,
        orElse: () => Tool.fail("Request timed out"),
      })
      return yield* Tool.unlessAborted(context, fetched)
    })

    return { description, parameters: Parameters, execute }
  }),
)
