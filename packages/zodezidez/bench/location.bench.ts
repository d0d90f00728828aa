// What a feed of 5,000 models costs those who ask the location API, and a first prompt that has to boot its location.

import { once } from "node:events"
import { get } from "node:http"
import { join } from "node:path"
import { type Bench, type Figure, median, timed } from "@zodezidez/core/testing/bench"
import { isStep } from "../src/testing/chat.ts"
import { folder } from "../src/testing/folder.ts"
import * as ModelServer from "../src/testing/model-server.ts"
import { startServer } from "../src/testing/server-process.ts"

/**
 * Odd, so that the median is a measured value and not the mean of two.
 */
const ROUNDS = 21

/**
 * Builds an object whose keys equal the ids passed to `make`: a length of 2 gives `entry-0` and
 * `entry-1`, and 0 gives an empty object.
 */
const entries = <A>(length: number, make: (id: string, n: number) => A) =>
  Object.fromEntries(Array.from({ length }, (_, n) => [`entry-${n}`, make(`entry-${n}`, n)]))

/**
 * The remainder keeps the month to one digit after the zero: model 8 gets 2026-09-01, and model 9
 * starts again at 2026-01-01.
 */
const model = (id: string, n: number) => ({
  ...{ id, name: `Model ${n}`, family: "family", release_date: `2026-0${(n % 9) + 1}-01`, tool_call: true },
  cost: { input: 1, output: 2, cache_read: 0.1 },
  limit: { context: 200_000, output: 16_000 },
  modalities: { input: ["text", "image"], output: ["text"] },
})

/**
 * Writes a feed of `providers` times 50 models to a file and starts a server on it, so 100
 * providers make the 5,000 models. Each provider names `FEED_KEY`, which is set for the server.
 */
const serverWith = (providers: number) => {
  const provider = (id: string) => ({
    id,
    name: id,
    env: ["FEED_KEY"],
    npm: "@ai-sdk/openai-compatible",
    models: entries(50, model),
  })
  const file = join(folder({ "feed.json": JSON.stringify(entries(providers, provider)) }), "feed.json")
  return startServer({ ZODEZIDEZ_MODELS_PATH: file, FEED_KEY: "k" })
}
type Server = Awaited<ReturnType<typeof serverWith>>

/** Takes turns, so that both meet the same load of the machine. The first round warms up. */
const compare = async (first: () => Promise<number>, second: () => Promise<number>) => {
  // Holds pairs, one per round. The loop runs 22 times and `slice(1)` drops the first, which
  // leaves 21. Within a pair the second call starts after the first has ended, so the two never
  // overlap.
  const rounds: Array<[number, number]> = []
  for (let round = 0; round <= ROUNDS; round++) rounds.push([await first(), await second()])
  return [0, 1].map((side) => median(rounds.slice(1).map((round) => round[side]!))) as [number, number]
}

/** The bytes as they are sent, neither compressed nor parsed. */
const download = async ({ url }: Server, path: string, directory: string) => {
  // `once` rejects if the request emits an error, so a refused connection fails the bench instead
  // of hanging it.
  const [response] = await once(get(new URL(`${path}?location[directory]=${directory}`, url)), "response")
  const chunks: Array<Buffer> = []
  // `on` returns the response itself, so the data listener is in place before the wait for the end
  // begins. Without a listener the body would not flow and the end would never come.
  await once(
    response.on("data", (chunk: Buffer) => chunks.push(chunk)),
    "end",
  )
  return chunks
}

const modelList = async (server: Server): Promise<Figure> => {
  const directory = folder()
  // This first download also boots the directory's location, which keeps the boot out of the
  // rounds below. The parsed answer then serves as the baseline: turning the same data into JSON
  // in this process.
  const answer = JSON.parse(`${Buffer.concat(await download(server, "/api/model", directory))}`)
  const [route, bare] = await compare(
    () => timed(() => download(server, "/api/model", directory)),
    () => timed(() => JSON.stringify(answer)),
  )
  const what = `/api/model with ${answer.data.length} models`
  return { what, value: route, baseline: ["JSON.stringify", bare], aim: { times: 2 } }
}

const firstSkills = async (full: Server, empty: Server): Promise<Figure> => {
  const first = (server: Server) => async () => {
    // A new directory for each round, since a location that is already up would not show the cost
    // of the first request.
    const directory = folder()
    const taken = await timed(() => download(server, "/api/skill", directory))
    // The rest of the boot is no part of the next round.
    await download(server, "/api/provider", directory)
    return taken
  }
  const [withFeed, without] = await compare(first(full), first(empty))
  return {
    what: "a directory's first /api/skill",
    value: withFeed,
    baseline: ["empty feed", without],
    aim: { times: 1.2 },
  }
}

const firstPrompt = async (server: Server): Promise<Figure> => {
  let arrival = 0
  const models = await ModelServer.start({
    // Notes when the request arrives and returns false, so that the reply queued below still
    // answers it. Requests that aren't steps leave `arrival` alone.
    intercept: (request) => {
      if (isStep(request)) arrival = performance.now()
      return false
    },
  })
  const config = {
    model: "local/m",
    provider: { local: { options: { baseURL: models.url, apiKey: "k" }, models: { m: {} } } },
  }
  // Both variants take the same steps, except that `isUp` asks for the providers before the clock
  // starts. The difference between the two medians is therefore what booting the location adds to
  // the prompt.
  const prompt = (isUp: boolean) => async () => {
    const call = server.client(folder({ "zodezidez.json": JSON.stringify(config) }))
    const { id } = (await call("POST", "/session", { title: "Named" })).body
    if (isUp) await call("GET", "/api/provider")
    models.reply([{ text: "Done." }])
    const start = performance.now()
    // Waits for the whole answer, so `arrival` has been set by this round's request when it is
    // read below.
    await call("POST", `/session/${id}/message`, { parts: [{ type: "text", text: "Hello" }] })
    // Shuts the instance down after the measured span, so that past rounds' instances don't pile
    // up in the server.
    await call("POST", "/instance/dispose")
    return arrival - start
  }
  // The model server closes even if a round throws.
  const [cold, warm] = await compare(prompt(false), prompt(true)).finally(models.close)
  return { what: "a first prompt to its request", value: cold, baseline: ["location up", warm], aim: { more: 100 } }
}

export const bench: Bench = async () => {
  const [full, empty] = [await serverWith(100), await serverWith(0)]
  try {
    // Array elements are awaited one by one, so no measurement runs while another loads the same
    // server.
    return [await modelList(full), await firstSkills(full, empty), await firstPrompt(full)]
  } finally {
    await Promise.all([full.stop(), empty.stop()])
  }
}
