// How fast the client reads a long answer from a loopback server, beside the vendors' SDK packages on the same bytes.
import { Stream } from "effect"
import * as LLM from "../src/llm.ts"
import { anthropicBlock, chatChunk, geminiChunk } from "../src/testing/answers.ts"
import { frames } from "../src/testing/event-stream.ts"
import { run, sse, startProvider } from "../src/testing/provider.ts"
import { type Vendor, vendorStream, vendors } from "../src/testing/vendors.ts"

const DELTAS = 20_000
const ROUNDS = 5

/**
 * Cyrillic words take several bytes a letter in UTF-8, so decoding is part of the work. The number
 * makes each piece different.
 */
const each = <A>(delta: (text: string) => A) => Array.from({ length: DELTAS }, (_, n) => delta(`слово ${n} `))

/**
 * Built once when the module loads, so making the answers is not part of any measured time.
 */
const answers: Record<Vendor, string | Uint8Array> = {
  chat: sse(...each((content) => chatChunk({ content }))),
  responses: sse(...each((delta) => ({ type: "response.output_text.delta", item_id: "msg", output_index: 0, delta }))),
  anthropic: sse(
    ...anthropicBlock(
      0,
      { type: "text", text: "" },
      each((text) => ({ type: "text_delta", text })),
    ),
  ),
  gemini: sse(...each((text) => geminiChunk({ text }))),
  bedrock: frames(each((text) => ({ contentBlockDelta: { contentBlockIndex: 0, delta: { text } } }))),
}

/**
 * Returns the fastest round in milliseconds. The minimum is least disturbed by warm-up and by
 * other work on the machine.
 */
const best = async (read: () => Promise<ReadonlyArray<{ readonly type: string }>>) => {
  const times: Array<number> = []
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now()
    const events = await read()
    // The clock stops before the events are counted, so the check below costs the reader nothing.
    times.push(performance.now() - start)
    const count = events.filter(({ type }) => type === "text-delta").length
    // A reader that lost or merged deltas would look fast, so a wrong count ends the benchmark.
    if (count !== DELTAS) throw new Error(`${count} of ${DELTAS} deltas were read`)
  }
  return Math.min(...times)
}

export const bench = async () => {
  const provider = await startProvider()
  const settings = { baseURL: provider.url, apiKey: "key" }
  const figures = []
  try {
    for (const vendor of Object.keys(vendors) as Array<Vendor>) {
      // Set once for each vendor, before both readers run, so that they get the same bytes.
      provider.answer(answers[vendor])
      const request = LLM.request({ model: vendors[vendor].ours(settings), prompt: "Hi" })
      const ours = await best(() => run(Stream.runCollect(LLM.stream(request))))
      // Opening the stream lies inside the measured function, as it does for our own client above.
      const theirs = await best(async () => Array.fromAsync<{ type: string }>(await vendorStream(vendor, settings)))
      const what = `model client, ${DELTAS} deltas, ${vendor}`
      figures.push({ what, value: ours, baseline: ["its SDK package", theirs], aim: { times: 1 } })
    }
  } finally {
    // Runs even when a round throws, so the loopback server doesn't outlive the benchmark.
    provider.stop()
  }
  return figures
}
