// Gives the SDK packages a stream as they want it, where the server's own isn't. Of an error in place of the stream they
// would only tell that it has ended early.
import { setTimeout as sleep } from "node:timers/promises"
import { APICallError } from "@ai-sdk/provider"
import { answerReader } from "@zodezidez/llm/utils/answer-reader"
import { isRecord } from "@zodezidez/llm/utils/record"
import { toldFailure } from "../error.ts"

interface Request {
  readonly url: string
  /** Else the answer is meant to be in one piece. */
  readonly isStream: boolean
}

/** For how long a complete answer may leave its body open. An end that comes in time keeps the connection in use. */
const GRACE_MS = 200

const encoder = new TextEncoder()

const PREFIX = /^data: ?/
const HAS_OBJECT = /"arguments"\s*:\s*\{/

/** Some servers give the arguments of a call as an object and not as its text. */
const withTextArguments = (line: string) => {
  if (!HAS_OBJECT.test(line)) return line
  try {
    const chunk = JSON.parse(line.replace(PREFIX, ""))
    const calls: ReadonlyArray<any> = chunk.choices.flatMap(({ delta }: any) => delta?.tool_calls ?? [])
    for (const { function: called } of calls) {
      if (isRecord(called?.arguments)) called.arguments = JSON.stringify(called.arguments)
    }
    return `data: ${JSON.stringify(chunk)}`
  } catch {
    return line
  }
}

/**
 * The packages take any `error` of a chunk for one, also null, and refuse a count of tokens without choices. Quotes within
 * texts are escaped, so these are the chunk's own fields.
 */
const mendedLine = (given: string) => {
  const line = withTextArguments(given)
  if (!line.includes('"chat.completion.chunk"')) return line
  const named = line.replace(/"error"\s*:\s*null\b/, '"no_error":null')
  return named.includes('"choices"') ? named : named.replace("{", '{"choices":[],')
}

/** Passes whole lines on. The last one may end without a break. */
const lineMender = () => {
  const decoder = new TextDecoder()
  let rest = ""
  return (chunk?: Uint8Array) => {
    const text = rest + decoder.decode(chunk, { stream: chunk !== undefined })
    const end = chunk ? text.lastIndexOf("\n") + 1 : text.length
    rest = text.slice(end)
    return encoder.encode(text.slice(0, end).split("\n").map(mendedLine).join("\n"))
  }
}

/** The same answer, whose body fails at its end when all of it was an error. */
export const mendedAnswer = (response: Response, { url, isStream }: Request): Response => {
  if (!response.ok || !response.body) return response
  const source = response.body.getReader()
  const reader = answerReader()
  const isText = response.headers.get("content-type")?.includes("event-stream")
  const mend = isText ? lineMender() : (chunk = new Uint8Array()) => chunk
  const finish = (stream: ReadableStreamDefaultController<Uint8Array>) => {
    stream.enqueue(mend())
    const event = reader.end()
    const failure = toldFailure(event, url)
    if (failure) return stream.error(new APICallError({ ...failure, requestBodyValues: {} }))
    if (event && isStream) stream.enqueue(encoder.encode(`\n\n${mendedLine(`data: ${JSON.stringify(event)}`)}\n\n`))
    stream.close()
  }
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (stream) => {
        const { done, value } = await source.read()
        if (value) stream.enqueue(mend(value))
        const isComplete = !done && reader.add(value)
        if (isComplete) await Promise.race([source.read().catch(() => {}), sleep(GRACE_MS, undefined, { ref: false })])
        if (done || isComplete) finish(stream)
      },
      cancel: (reason) => source.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}
