// A model server for tests: it speaks the OpenAI-compatible stream format on the loopback address, answers each request
// with what the test wrote down for it, and keeps what it was sent.
import { once } from "node:events"
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { text as readText } from "node:stream/consumers"
import { setTimeout as sleep } from "node:timers/promises"

/** One step of an answer, in the order in which they are sent. */
export type Step =
  | { readonly text: string }
  | { readonly reasoning: string }
  | {
      readonly tool: string
      readonly input: unknown
      readonly id?: string
      /** Gemini signs its calls. */
      readonly signature?: string
      /** Only so many characters of the input arrive. */
      readonly length?: number
    }
  /** Sends nothing for so many milliseconds; with `Infinity`, until the client gives up. */
  | { readonly pause: number }
  /** Sends nothing until the test lets it go on. */
  | { readonly until: Promise<unknown> }
  /** An event that tells of a failure. */
  | { readonly error: unknown }
  /** Breaks the connection off. */
  | { readonly cut: true }
  /** Ends the answer as if the model had stopped for this reason. */
  | { readonly finish: string }

export interface Usage {
  readonly prompt_tokens: number
  readonly completion_tokens: number
}

export interface Refusal {
  readonly status: number
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: unknown
}

export interface ModelRequest {
  readonly path: string
  readonly headers: IncomingHttpHeaders
  readonly body: any
  /** The client left before the answer was complete. */
  isAborted: boolean
}

type Matches = (request: ModelRequest) => boolean

interface Reply {
  readonly matches: Matches
  readonly send: (response: ServerResponse, request: ModelRequest) => Promise<void>
}

export interface ModelServer {
  /** The base address for a provider's options. */
  readonly url: string
  /** In the order in which they came. */
  readonly requests: ReadonlyArray<ModelRequest>
  /** Answers one request: the next that `matches`. Replies are used in the order in which they were given. */
  readonly reply: (steps: ReadonlyArray<Step>, options?: { readonly usage?: Usage; readonly matches?: Matches }) => void
  readonly refuse: (refusal: Refusal, matches?: Matches) => void
  readonly close: () => Promise<void>
}

export interface Options {
  /** Sees each request first, and takes it by answering true: then it is not kept and uses up no reply. */
  readonly intercept?: (request: ModelRequest, response: ServerResponse) => boolean
  /** The status for a request that no reply was given for. */
  readonly unscriptedStatus?: number
}

export const start = async ({ intercept, unscriptedStatus = 501 }: Options = {}): Promise<ModelServer> => {
  const requests: Array<ModelRequest> = []
  const replies: Array<Reply> = []

  const server = createServer(async (incoming, response) => {
    const sent = await readText(incoming).catch(() => undefined)
    if (sent === undefined) return
    const request: ModelRequest = {
      path: incoming.url ?? "",
      headers: incoming.headers,
      body: incoming.headers["content-type"]?.startsWith("multipart/") ? sent : sent && JSON.parse(sent),
      isAborted: false,
    }
    if (intercept?.(request, response)) return
    requests.push(request)
    response.on("close", () => {
      request.isAborted = !response.writableFinished
    })
    const index = replies.findIndex(({ matches }) => matches(request))
    const [reply] = index === -1 ? [] : replies.splice(index, 1)
    const unscripted = { status: unscriptedStatus, body: { error: { message: "No reply is left for this request" } } }
    await (reply?.send ?? refusal(unscripted))(response, request)
  }).listen(0, "127.0.0.1")
  await once(server, "listening")

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    reply: (steps, { usage = { prompt_tokens: 10, completion_tokens: 5 }, matches = () => true } = {}) => {
      replies.push({ matches, send: (response, { body }) => stream(response, body.model, steps, usage) })
    },
    refuse: (given, matches = () => true) => {
      replies.push({ matches, send: refusal(given) })
    },
    close: async () => {
      server.close()
      server.closeAllConnections()
      await once(server, "close")
    },
  }
}

export const refusal =
  ({ status, headers = {}, body = {} }: Refusal) =>
  async (response: ServerResponse) => {
    response.writeHead(status, { "content-type": "application/json", ...headers }).end(JSON.stringify(body))
  }

export const stream = async (response: ServerResponse, model: string, steps: ReadonlyArray<Step>, usage: Usage) => {
  const write = (data: object) =>
    response.write(
      `data: ${JSON.stringify({ id: "chat", object: "chat.completion.chunk", created: 0, model, ...data })}\n\n`,
    )
  const choose = (delta: object, finish_reason: string | null = null) =>
    write({ choices: [{ index: 0, delta, finish_reason }] })

  response.writeHead(200, { "content-type": "text/event-stream" })
  response.flushHeaders()
  let calls = 0
  let reason: string | undefined
  for (const step of steps) {
    if ("text" in step) choose({ role: "assistant", content: step.text })
    if ("reasoning" in step) choose({ role: "assistant", reasoning_content: step.reasoning })
    if ("tool" in step) {
      const index = calls++
      const { tool: name, input, id = `call_${index}`, signature, length } = step
      const json = JSON.stringify(input).slice(0, length)
      // Arguments come in pieces.
      const half = Math.ceil(json.length / 2)
      const extra_content = signature && { google: { thought_signature: signature } }
      const call = { index, id, type: "function", function: { name, arguments: json.slice(0, half) }, extra_content }
      choose({ role: "assistant", tool_calls: [call] })
      choose({ tool_calls: [{ index, function: { arguments: json.slice(half) } }] })
    }
    if ("pause" in step) {
      if (step.pause === Number.POSITIVE_INFINITY) return
      await sleep(step.pause)
    }
    if ("until" in step) await step.until
    if ("error" in step) return void response.end(`data: ${JSON.stringify({ error: step.error })}\n\n`)
    if ("cut" in step) {
      // What was written so far still arrives.
      await new Promise((resolve) => response.write(":\n\n", resolve))
      response.destroy()
      return
    }
    if ("finish" in step) reason = step.finish
  }
  choose({}, reason ?? (calls > 0 ? "tool_calls" : "stop"))
  write({ choices: [], usage: { ...usage, total_tokens: usage.prompt_tokens + usage.completion_tokens } })
  response.end("data: [DONE]\n\n")
}
