// Reading a long streamed answer with our Copilot models, against the general packages on the same bytes.

import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import type { LanguageModelV3 } from "@ai-sdk/provider"
import { createOpenaiCompatible } from "../src/github-copilot/copilot-provider.ts"
import { added, callChunk, chunk, completed, created, textDelta } from "../src/github-copilot/testing/events.ts"
import { hello, sse } from "../src/github-copilot/testing/scripted.ts"
import { type Bench, median } from "../src/testing/bench.ts"

const DELTAS = 20_000
const ROUNDS = 7

const many = (event: object) => Array.from({ length: DELTAS }, () => event)

/** The bytes come in packets, as from a socket. */
const serving = (events: ReadonlyArray<object>) => {
  // The bytes are encoded once, and each call of `fetch` starts a new generator over them, so the
  // same options serve both clients in every round.
  const bytes = Buffer.from(sse(events))
  function* packets() {
    // A packet may end in the middle of an event, which the reader then has to join. `subarray`
    // stops at the end of the bytes, so the last packet is just shorter.
    for (let at = 0; at < bytes.length; at += 16_384) yield bytes.subarray(at, at + 16_384)
  }
  const fetch = async () => new Response(ReadableStream.from(packets()))
  return { name: "bench", baseURL: "http://127.0.0.1", apiKey: "key", fetch }
}

const read = async (model: LanguageModelV3) => {
  const start = performance.now()
  let deltas = 0
  for await (const part of (await model.doStream(hello)).stream) if (part.type.endsWith("-delta")) deltas++
  // A client that skipped events would look fast, so its time must not count. More than `DELTAS`
  // is fine: the tool call has 20,002 fragments with its opening and closing ones.
  if (deltas < DELTAS) throw new Error(`${model.provider} read only ${deltas} deltas`)
  return performance.now() - start
}

const compare = async (what: string, copilot: LanguageModelV3, name: string, general: LanguageModelV3) => {
  const rounds: Array<readonly [number, number]> = []
  // The two take turns and never run at once, so a slow spell of the machine tends to touch both.
  for (let round = 0; round < ROUNDS; round++) rounds.push([await read(copilot), await read(general)])
  const [ours, theirs] = [median(rounds.map(([ms]) => ms)), median(rounds.map(([, ms]) => ms))]
  return {
    what: `Copilot ${what}, ${DELTAS} deltas`,
    value: ours,
    baseline: [name, theirs],
    aim: { times: 1 },
  } as const
}

const chat = (what: string, events: ReadonlyArray<object>) => {
  const options = serving([...events, chunk({}, "stop")])
  const general = createOpenAICompatible(options)("gpt-5")
  return compare(what, createOpenaiCompatible(options).chat("gpt-5"), "@ai-sdk/openai-compatible", general)
}

export const bench: Bench = async () => {
  // The fragments have to join into one valid JSON object, `{"content":"word word ..."}`, so the
  // first opens the string and the last closes it.
  const call = [callChunk(0, '{"content":"', "c", "write"), ...many(callChunk(0, "word ")), callChunk(0, '"}')]
  const text = serving([created, added({ type: "message", id: "m" }), ...many(textDelta("m", "word ")), completed()])
  return [
    await chat("chat text", many(chunk({ content: "word " }))),
    await chat("chat tool call", call),
    await compare(
      "Responses text",
      createOpenaiCompatible(text).responses("gpt-5"),
      "@ai-sdk/openai",
      createOpenAI(text).responses("gpt-5"),
    ),
  ]
}
