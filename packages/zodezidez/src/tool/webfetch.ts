// The tool that reads one web page or file by its address.

import * as Page from "@zodezidez/core/web/page"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import { isImageAttachment } from "../util/media.ts"
import * as Tool from "./tool.ts"

export { MAX_RESPONSE_BYTES as MAX_RESPONSE_SIZE } from "@zodezidez/core/web/page"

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

/**
 * A missing format is filled in while decoding, so execute always gets one. The maximum of the
 * timeout is only told to the model here; the schema lets larger numbers through, and execute caps
 * them.
 */
const Parameters = Schema.Struct({
  url: Schema.String.annotate({ description: "The URL to fetch content from" }),
  format: Schema.Literals(["text", "markdown", "html"])
    .annotate({
      description: "The format to return the content in (text, markdown, or html). Defaults to markdown.",
    })
    .pipe(Schema.withDecodingDefaultKey(Effect.succeed("markdown" as const))),
  timeout: Schema.optional(Schema.Finite.annotate({ description: "Optional timeout in seconds (max 120)" })),
})

export const WebFetchTool = Tool.define(
  "webfetch",
  Effect.gen(function* () {
    const client = yield* HttpClient.HttpClient

    // Reads the whole body first and then decides by the media type: a picture becomes an
    // attachment, anything else goes through the conversion to the wanted format.
    const fetch = Effect.fnUntraced(function* (url: string, format: Page.Format) {
      const response = yield* Page.request(client, url, format)
      const body = yield* Page.readBody(response)
      // Without the header the type is empty, and the title then ends in "()".
      const contentType = response.headers["content-type"] ?? ""
      const title = `${url} (${contentType})`
      const mime = Page.mediaType(contentType)
      if (isImageAttachment(mime)) {
        // The picture travels inside the result as a data URL, so nobody has to fetch it again.
        const picture = { type: "file" as const, mime, url: `data:${mime};base64,${body.toString("base64")}` }
        return { title, output: "Image fetched successfully", metadata: {}, attachments: [picture] }
      }
      const output = yield* Page.convert(body, contentType, format)
      return { title, output, metadata: {} }
    })

    const execute = Effect.fn("WebFetchTool.execute")(function* (
      { url, format, timeout = Page.DEFAULT_TIMEOUT_SECONDS }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // Checked before the user is asked, so that no permission is sought for an address that
      // would be refused anyway.
      if (!/^https?:\/\//.test(url)) {
        return yield* Tool.fail("URL must start with http:// or https://")
      }
      yield* context.ask({ permission: "webfetch", patterns: [url], always: ["*"], metadata: { url, format, timeout } })
      // Only describes the work; nothing is sent until the last line of execute runs it. The limit
      // covers request, body and conversion, but not the time the user took to answer. A timeout
      // of 0.2 gives 200 ms, and one above the maximum is cut to it.
      const fetched = Effect.timeoutOrElse(fetch(url, format), {
        duration: Math.min(timeout, Page.MAX_TIMEOUT_SECONDS) * 1000,
        orElse: () => Tool.fail("Request timed out"),
      })
      // The abort is wrapped around the time limit, so Stop ends the call at once, however much
      // time is left.
      return yield* Tool.unlessAborted(context, fetched)
    })

    return { description, parameters: Parameters, execute }
  }),
)
