/*
 * Runs the web fetch tool with the platform's HTTP client against a small server on the local
 * machine. A test hands over a request listener that plays the site; the helper starts a server
 * for it, calls the tool with the server's address and closes the server when its scope ends. The
 * first group checks what becomes of an answer, by content type and wanted format, and the second
 * checks which message a failed call gives. The tests run on the live clock, since real sockets
 * and real time limits are involved.
 */
import { createServer, type RequestListener } from "node:http"
import type { AddressInfo } from "node:net"
import { Readable } from "node:stream"
import { it } from "@effect/vitest"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import { toolContext, toolServices } from "../testing/tool.ts"
import * as Tool from "./tool.ts"
import { MAX_RESPONSE_SIZE, WebFetchTool } from "./webfetch.ts"

/**
 * The real HTTP client, so that headers, streaming and aborts go over a real connection.
 */
const services = Layer.merge(toolServices, LayerNode.compile(Platform.httpClient))

/** Fetches a page from a server that answers with the listener. */
const fetch = Effect.fnUntraced(
  function* (listener: RequestListener, args: Record<string, unknown> = {}, context: Partial<Tool.ToolContext> = {}) {
    // The release also cuts open connections: some listeners never end their answer, and a plain
    // close would wait for them.
    const server = yield* Effect.acquireRelease(
      Effect.callback<ReturnType<typeof createServer>>((resume) => {
        // Port 0 lets the system pick a free one. The effect resumes once the server listens,
        // because the address is not known before.
        const created = createServer(listener).listen(0, "127.0.0.1", () => resume(Effect.succeed(created)))
      }),
      (each) => Effect.sync(() => each.close().closeAllConnections()),
    )
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/page`
    const tool = yield* Effect.flatMap(WebFetchTool, Tool.init)
    return yield* tool.execute({ url, ...args }, toolContext(context))
  },
  Effect.scoped,
  Effect.provide(services),
)

const answer =
  (type: string, body: string | Uint8Array): RequestListener =>
  (_, response) =>
    void response.writeHead(200, { "content-type": type }).end(body)

/**
 * Has a title, an entity, a noscript with a line break and a script, which the formats below treat
 * differently.
 */
const page = `<head><style>p{}</style><title>T</title></head><body><h1>Hi &amp; bye</h1><p>A <em>b</em></p>
<ul><li>c</li></ul><noscript>no<br>script</noscript><hr><script>x()</script></body>`

describe("the content comes", () => {
  it.live("in the format that was asked for", () =>
    Effect.gen(function* () {
      const html = answer("text/html; charset=utf-8", page)
      const of = (format?: string) => Effect.map(fetch(html, format ? { format } : {}), ({ output }) => output)
      // Markdown keeps the title and the noscript text, but not the style or the script.
      expect(yield* of()).toBe("T\n\n# Hi & bye\n\nA *b*\n\n-   c\n\nno  \nscript\n\n---")
      // Plain text leaves out the noscript too, and puts nothing between title, heading and
      // paragraph.
      expect(yield* of("text")).toBe("THi & byeA b\nc")
      expect(yield* of("html")).toBe(page)
      const xhtml = yield* fetch(answer("application/xhtml+xml", page))
      // XHTML comes back as it was sent, although markdown is the default. The address is cut off
      // the title because its port differs from run to run.
      expect([xhtml.output, xhtml.title.replace(/^\S+/, "")]).toEqual([page, " (application/xhtml+xml)"])
    }),
  )

  it.live("as an attachment when it is a picture", () =>
    Effect.gen(function* () {
      // The media type is put in lower case and loses its parameter before it is used; the bytes 1
      // and 2 are AQI= in base64.
      expect(yield* fetch(answer("Image/PNG; x=y", Buffer.from([1, 2])))).toMatchObject({
        output: "Image fetched successfully",
        attachments: [{ type: "file", mime: "image/png", url: "data:image/png;base64,AQI=" }],
      })
      // An SVG is text that a model can read, so it is no attachment.
      expect((yield* fetch(answer("image/svg+xml", "<svg/>"))).output).toBe("<svg/>")
    }),
  )

  it.live("also from sites that turn browsers away", () =>
    Effect.gen(function* () {
      // Serves the page just to a client that names itself plainly, and answers others with a
      // challenge, so the fetch succeeds only if the tool sends that user agent.
      const challenge: RequestListener = ({ headers }, response) =>
        headers["user-agent"] === "zodezidez"
          ? response.end("welcome")
          : response.writeHead(403, { "cf-mitigated": "challenge" }).end()
      expect((yield* fetch(challenge)).output).toBe("welcome")
    }),
  )
})

describe("the call fails", () => {
  const failure = (...args: Parameters<typeof fetch>) =>
    Effect.map(Effect.flip(fetch(...args)), ({ message }) => message)

  it.live("before it asks, for an address that is not of the web", () =>
    Effect.gen(function* () {
      // A defect, which Effect.flip does not turn into a message: if the tool asked for permission
      // before it checked the address, the test would break here.
      const ask = () => Effect.die("asked")
      const message = yield* failure(() => {}, { url: "ftp://127.0.0.1/" }, { ask })
      expect(message).toBe("URL must start with http:// or https://")
    }),
  )

  it.live("when the body is too large, whether or not that is said in advance", () =>
    Effect.gen(function* () {
      const whole = (size: number) => answer("text/plain", Buffer.alloc(size, "a"))
      // A thousand chunks of 64 KiB, some 65 MB, piped without a length header, so the size shows
      // only while reading.
      const endless: RequestListener = (_, response) =>
        void Readable.from(Array(1000).fill(Buffer.alloc(65536))).pipe(response)
      // A body of exactly the limit still passes; one byte more fails.
      expect((yield* fetch(whole(MAX_RESPONSE_SIZE))).output).toHaveLength(MAX_RESPONSE_SIZE)
      const messages = [yield* failure(whole(MAX_RESPONSE_SIZE + 1)), yield* failure(endless)]
      expect(messages).toEqual(Array(2).fill("Response too large (exceeds 5MB limit)"))
    }),
  )

  it.live("when the body does not end in time, and when the call is aborted", () =>
    Effect.gen(function* () {
      // Sends one byte and never ends, so the headers arrive and the wait is for the body.
      const stalling: RequestListener = (_, response) => void response.write("a")
      expect(yield* failure(stalling, { timeout: 0.2 })).toBe("Request timed out")
      // No timeout is given here, so the abort after 200 ms comes first and has its own message.
      expect(yield* failure(stalling, {}, { abort: AbortSignal.timeout(200) })).toBe("Tool execution aborted")
    }),
  )

  it.live("when the answer is an error", () =>
    Effect.gen(function* () {
      const missing: RequestListener = (_, response) => void response.writeHead(404).end("not here")
      expect(yield* failure(missing)).toContain("404")
    }),
  )
})
