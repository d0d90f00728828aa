import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import { type Client, chat, isStep, type Options, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import * as SessionPrompt from "../prompt.ts"
import * as Session from "../session.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const model = (modelID: string) => ({ providerID: "local", modelID }) as V1.User["model"]

/** Asks for a compaction that nobody has carried out yet. */
const requestCompaction = ({ id: sessionID }: Client, modelID: string) =>
  Session.Service.use((sessions) =>
    sessions.addMessage(
      {
        ...{ id: V1.MessageID.ascending(), sessionID, role: "user", agent: "build", model: model(modelID) },
        time: { created: Date.now() },
      },
      [{ type: "compaction", auto: true }],
    ),
  )

describe("a prompt is answered", () => {
  it.live("when a compaction before it fails", () =>
    chat(models, {}, (client) =>
      Effect.gen(function* () {
        yield* requestCompaction(client, "gone")
        reply({ text: "Yes." })
        expect(told(yield* client.say("Are you there?", { model: model("m") }))).toEqual(["Yes."])
      }),
    ),
  )

  it.live("in place of the one before, which was stopped while it made room", () =>
    chat(models, {}, (client) =>
      Effect.gen(function* () {
        const { cancel } = yield* SessionPrompt.Service
        reply({ text: "Hello." })
        yield* client.say("Hello?")
        models.refuse({ status: 400, body: { error: { message: "prompt is too long" } } }, isStep)
        reply({ text: "They" }, { pause: Number.POSITIVE_INFINITY })
        const running = yield* Effect.forkChild(client.say("Do this"))
        yield* waitFor(() => expect(client.heard("message.part.delta")).toHaveLength(2))
        yield* cancel(client.id)
        yield* Fiber.join(running)

        reply({ text: "They greeted." })
        reply({ text: "Done." })
        expect(told(yield* client.say("Do that"))).toEqual(["Done."])
        const [, ...seen] = models.requests.findLast(isStep)!.body.messages
        expect(seen.map(({ content }: any) => content)).toEqual(["What did we do so far?", "They greeted.", "Do that"])
      }),
    ),
  )

  it.live("when the step that it came into breaks", () => {
    const breaking = Promise.withResolvers<void>()
    const transform = vi.fn().mockReturnValueOnce(breaking.promise)
    return chat(models, { hooks: { "experimental.chat.messages.transform": transform } }, ({ say, heard }) =>
      Effect.gen(function* () {
        reply({ text: "Yes." })
        yield* Effect.forkChild(Effect.exit(say("Hello?")))
        yield* waitFor(() => expect(transform).toHaveBeenCalled())
        const second = yield* Effect.forkChild(say("Are you there?"))
        yield* waitFor(() => expect(heard("message.updated").at(-1).info.role).toBe("user"))
        yield* Effect.sleep(50)
        breaking.reject(new Error("A plugin's mistake"))
        expect(told(yield* Fiber.join(second))).toEqual(["Yes."])
      }),
    )
  })

  it.live("when a plugin sends it at the end of a compaction", () => {
    let send = (): Promise<unknown> => Promise.resolve()
    const hooks: Options["hooks"] = {
      "experimental.compaction.autocontinue": async (_, output) => {
        output.enabled = false
        await send()
      },
    }
    return chat(models, { hooks }, (client) =>
      Effect.gen(function* () {
        const { loop } = yield* SessionPrompt.Service
        const services = yield* Effect.context<never>()
        send = () => Effect.runPromiseWith(services)(client.say("Carry on", { noReply: true, model: model("m") }))
        yield* requestCompaction(client, "m")
        reply({ text: "They greeted." })
        reply({ text: "I do." })
        expect(told(yield* loop({ sessionID: client.id }))).toEqual(["I do."])
      }),
    )
  })
})
