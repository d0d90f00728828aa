// From a prompt to the request at the provider in a long session: the native path beside the SDK's. The two take turns
// in one session, so that both meet the same load.
import { type Bench, median } from "@zodezidez/core/testing/bench"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Logger } from "effect"
import { chat, isTitle } from "../src/testing/chat.ts"
import { fillSession, LONG_SESSION } from "../src/testing/long-session.ts"
import * as ModelServer from "../src/testing/model-server.ts"

const PROMPTS = 20

/** The provider's name decides the path. */
const providers = { native: "zodezidez-bench", sdk: "bench" }
const modelOf = (providerID: string) => ({ providerID, modelID: "m" }) as V1.User["model"]

export const bench: Bench = async () => {
  let start = 0
  const waits = { native: [] as Array<number>, sdk: [] as Array<number> }
  const models = await ModelServer.start({
    intercept: (request, response) => {
      // The SDK adds its name to the user agent.
      const path = request.headers["user-agent"]?.includes("ai-sdk") ? "sdk" : "native"
      const wait = performance.now() - start
      if (!isTitle(request)) waits[path].push(wait)
      void ModelServer.stream(response, "m", [{ text: "." }], { prompt_tokens: 1, completion_tokens: 1 })
      return true
    },
  })
  const settings = { options: { baseURL: models.url, apiKey: "secret" }, models: { m: {} } }
  const provider = { [providers.native]: settings, [providers.sdk]: settings }

  const prompts = chat(models, { config: { provider } }, ({ id, say }) =>
    Effect.gen(function* () {
      yield* fillSession(id, modelOf(providers.sdk))
      for (let n = 0; n < 2 * PROMPTS; n++) {
        // What the last turn has changed is still being summed up.
        yield* Effect.sleep("300 millis")
        start = performance.now()
        yield* say("And now?", { model: modelOf(n % 2 ? providers.native : providers.sdk) })
      }
    }),
  )
  process.env.ZODEZIDEZ_EXPERIMENTAL_NATIVE_LLM = "1"
  try {
    await Effect.runPromise(Effect.provide(prompts, Logger.layer([])))
  } finally {
    delete process.env.ZODEZIDEZ_EXPERIMENTAL_NATIVE_LLM
    await models.close()
  }
  if (waits.native.length !== PROMPTS)
    throw new Error(`${waits.native.length} of ${PROMPTS} prompts went the native way`)
  const what = `native path, prompt to request, ${LONG_SESSION} messages`
  return [{ what, value: median(waits.native), baseline: ["SDK path", median(waits.sdk)], aim: { times: 1 } }]
}
