// Snowflake Cortex speaks OpenAI's chat API with three deviations, which are evened out around each request.
import { isRecord } from "@zodezidez/llm/utils/record"
import { fetch as platformFetch } from "../util/fetch.ts"
import { parseRecord } from "../util/parse-record.ts"

type Fetch = typeof globalThis.fetch

export const cortexFetch =
  (send: Fetch = platformFetch): Fetch =>
  async (target, init) => {
    const request = typeof init?.body === "string" ? parseRecord(init.body) : undefined
    const response = await send(target, request && "max_tokens" in request ? withLimitRenamed(init, request) : init)
    if (response.status === 400 && (await saysComplete(response))) return emptyAnswer(request?.stream === true)
    return response.headers.get("content-type")?.includes("text/event-stream") ? withRoles(response) : response
  }

const withLimitRenamed = (init: RequestInit | undefined, { max_tokens, ...others }: Record<string, unknown>) => ({
  ...init,
  body: JSON.stringify({ ...others, max_completion_tokens: max_tokens }),
})

/** A model that has nothing to add is reported as an error. */
const saysComplete = async (response: Response) => {
  // A body that can't be read is the SDK's to report.
  const body = parseRecord(
    await response
      .clone()
      .text()
      .catch(() => ""),
  )
  const said = body?.message || body?.error
  return String(isRecord(said) ? said.message : said)
    .toLowerCase()
    .includes("conversation complete")
}

const emptyAnswer = (isStream: boolean) => {
  const choice = { finish_reason: "stop", [isStream ? "delta" : "message"]: { content: "", role: "assistant" } }
  const body = JSON.stringify({ choices: [choice] })
  return isStream
    ? new Response(`data: ${body}\n\n`, { headers: { "content-type": "text/event-stream" } })
    : new Response(body, { headers: { "content-type": "application/json" } })
}

/** Events name an empty role, which the SDK refuses. Whole lines are rewritten: a piece may end inside the member. */
const withRoles = (response: Response) => {
  if (!response.body) return response
  const rewrite = (text: string) => text.replace(/"role"\s*:\s*""/g, '"role":"assistant"')
  let rest = ""
  const lines = new TransformStream<string, string>({
    transform: (piece, stream) => {
      const end = Math.max(piece.lastIndexOf("\n"), piece.lastIndexOf("\r")) + 1
      if (end > 0) stream.enqueue(rewrite(rest + piece.slice(0, end)))
      rest = end > 0 ? piece.slice(end) : rest + piece
    },
    flush: (stream) => stream.enqueue(rewrite(rest)),
  })
  const body = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(lines)
    .pipeThrough(new TextEncoderStream())
  const { status, statusText, headers } = response
  return new Response(body, { status, statusText, headers })
}
