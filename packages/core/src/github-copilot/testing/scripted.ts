// Calls Copilot's models with a request function that answers as it is told and keeps what was sent.
import type { LanguageModelV3CallOptions, LanguageModelV3StreamPart } from "@ai-sdk/provider"
import { createOpenaiCompatible, type ProviderOptions } from "../copilot-provider.ts"

export type Call = Partial<LanguageModelV3CallOptions>

export const hello: LanguageModelV3CallOptions = {
  prompt: [{ role: "user", content: [{ type: "text", text: "Hello" }] }],
}

/** A text is sent as it stands. */
export const sse = (events: ReadonlyArray<object | string>) =>
  events.map((event) => `data: ${typeof event === "string" ? event : JSON.stringify(event)}\n\n`).join("")

export const scripted = (body: string | object, status = 200, options: ProviderOptions = {}) => {
  const requests: Array<Request> = []
  const settings = {
    name: "github-copilot",
    baseURL: "http://127.0.0.1/api",
    fetch: async (input: string | URL | Request, init?: RequestInit) => {
      requests.push(new Request(input, init))
      return new Response(typeof body === "string" ? body : JSON.stringify(body), { status })
    },
  }
  return { copilot: createOpenaiCompatible({ ...settings, ...options }), settings, requests }
}

export const partsOf = async (called: PromiseLike<{ stream: ReadableStream<LanguageModelV3StreamPart> }>) =>
  Array.fromAsync((await called).stream)

export const streamed = (api: "chat" | "responses", events: ReadonlyArray<object | string>, call: Call = {}) => {
  const model = scripted(sse(events)).copilot[api]("gpt-5")
  return partsOf(model.doStream({ ...hello, ...call }))
}

/** The body as it goes over the wire, and the warnings. */
export const sent = async (api: "chat" | "responses", modelId: string, call: Call) => {
  const { copilot, requests } = scripted("")
  const [start] = await partsOf(copilot[api](modelId).doStream({ ...hello, ...call }))
  const body = (await requests[0]!.json()) as Record<string, unknown>
  return { body, warnings: start?.type === "stream-start" ? start.warnings : undefined }
}

/** Provider options or provider metadata: they have the same form. */
export const copilotOptions = <const T>(copilot: T) => ({ providerOptions: { copilot } })
export const copilotMetadata = <const T>(copilot: T) => ({ providerMetadata: { copilot } })
