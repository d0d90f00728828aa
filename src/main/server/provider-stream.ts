// Writes one line of counts for each streamed answer of the model gateway, so that a broken stream can be told from
// them alone. The stream itself passes unchanged, and before it is looked at.
import { consumeSseFrames, emptySummary } from "./stream-summary.ts"

export const instrumentProviderStream = (body: ReadableStream<Uint8Array>, status: number) => {
  const summary = emptySummary()
  const decoder = new TextDecoder()
  const line = (extra?: object) => `[velto:provider-stream] ${JSON.stringify({ status, ...summary, ...extra })}`
  let rest = ""
  let failed = false

  const summarize = (step: () => void) => {
    if (failed) return
    try {
      step()
    } catch (error) {
      failed = true
      console.warn(line({ readError: error instanceof Error ? error.name : "unknown" }))
    }
  }

  return body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        controller.enqueue(chunk)
        summarize(() => {
          rest = consumeSseFrames(rest + decoder.decode(chunk, { stream: true }), summary, false)
        })
      },
      flush: () =>
        summarize(() => {
          consumeSseFrames(rest + decoder.decode(), summary, true)
          console.info(line())
        }),
    }),
  )
}

/** Wraps the process's `fetch`; everything in the agent server that reaches the network calls that one. */
export const installProviderStreamDiagnostics = (gatewayUrl: string | undefined) => {
  const origin = URL.parse(gatewayUrl ?? "")?.origin
  if (!origin) return
  const original = globalThis.fetch
  const wrapper: typeof fetch = async (input, init) => {
    const response = await original(input, init)
    const { body, status, statusText, headers } = response
    const url = input instanceof Request ? input.url : String(input)
    const streams = headers.get("content-type")?.toLowerCase().includes("text/event-stream")
    if (!body || !streams || !url.startsWith(`${origin}/v1/`)) return response
    return new Response(instrumentProviderStream(body, status), { status, statusText, headers })
  }
  globalThis.fetch = Object.assign(wrapper, original)
}
