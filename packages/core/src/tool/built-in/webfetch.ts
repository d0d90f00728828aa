// The tool that reads one textual page or file by its address.
import { optional } from "@zodezidez/schema/base"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Platform from "../../effect/app-node-platform.ts"
import * as Permission from "../../permission.ts"
import { isWebAddress } from "../../util/web-address.ts"
import * as Page from "../../web/page.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"

const Format = Schema.Literals(["text", "markdown", "html"])

/**
 * A missing format is filled in during decoding, so `execute` always has one. A missing timeout
 * stays absent until `execute` supplies the default; zero, negative, infinite or too large values
 * are rejected by the schema.
 */
const Input = Schema.Struct({
  url: Schema.String.annotate({ description: "The HTTP or HTTPS URL to fetch content from" }),
  format: Format.annotate({ description: "The format to return the content in. Defaults to markdown." }).pipe(
    Schema.withDecodingDefaultKey(Effect.succeed("markdown" as const)),
  ),
  timeout: optional(
    Schema.Finite.check(Schema.isGreaterThan(0), Schema.isLessThanOrEqualTo(Page.MAX_TIMEOUT_SECONDS)).annotate({
      description: `Optional timeout in seconds (maximum: ${Page.MAX_TIMEOUT_SECONDS})`,
    }),
  ),
})

/**
 * Expects a bare media type without parameters. Images are judged first, so that an image type
 * ending in "+xml" other than SVG cannot pass by its suffix. "application/ld+json" passes by
 * suffix, an empty type passes, "application/pdf" does not.
 */
const isTextual = (mime: string) =>
  mime.startsWith("image/")
    ? mime === "image/svg+xml"
    : /^$|^text\/|^application\/(json|xml|javascript|x-javascript)$|\+(json|xml)$/.test(mime)

const make = Effect.gen(function* () {
  const client = yield* HttpClient.HttpClient
  const approval = yield* Approval.make

  // `Effect.scoped` closes the connection when the download succeeds, fails or is interrupted by
  // the timeout. The body must therefore be read in here, before the scope ends.
  const download = Effect.fnUntraced(function* (url: string, format: Page.Format) {
    // An answer that is refused is never read, so the scope must end its connection.
    const response = yield* Page.request(HttpClient.withScope(client), url, format)
    const contentType = response.headers["content-type"] ?? ""
    // Checked on the headers, ahead of `readBody`, so a refused picture or PDF is not downloaded
    // in full.
    if (!isTextual(Page.mediaType(contentType))) return yield* Effect.fail(new Error(`Not a text: ${contentType}`))
    return {
      url,
      contentType,
      format,
      output: yield* Page.convert(yield* Page.readBody(response), contentType, format),
    }
  }, Effect.scoped)

  return Tool.make({
    description:
      "Fetch content from an HTTP or HTTPS URL and return it as text, Markdown or HTML; Markdown is the default. Prefer a more targeted tool when one exists. This tool is read-only. Large text results may be replaced with a preview while the complete output is kept in managed storage.",
    input: Input,
    output: Schema.Struct({ url: Schema.String, contentType: Schema.String, format: Format, output: Schema.String }),
    toModelOutput: ({ output }) => Tool.text(output.output),
    reportsWrites: true,
    execute: (input, context) =>
      Effect.gen(function* () {
        const { url, format, timeout = Page.DEFAULT_TIMEOUT_SECONDS } = input
        if (!isWebAddress(url)) return yield* Effect.fail(new Error("Not an HTTP or HTTPS URL"))
        // The question names this one address, but a saved approval covers "*". The metadata is
        // the decoded input, so a timeout appears there only if the model gave one.
        yield* approval.ask(context, { action: "webfetch", resources: [url], save: ["*"], metadata: input })
        // Seconds become milliseconds: 0.05 gives 50. The clock covers the request, the reading
        // and the conversion, but not the wait for approval.
        return yield* Effect.timeout(download(url, format), timeout * 1000)
      }).pipe(Tool.orFail(`Unable to fetch ${input.url}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/webfetch",
  layer: Tools.registered("webfetch", make),
  deps: [Tools.node, Permission.node, Platform.httpClient],
})
