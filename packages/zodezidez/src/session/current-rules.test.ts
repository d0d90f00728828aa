import { readdirSync } from "node:fs"
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import * as Permission from "../permission/index.ts"
import { type Client, chat, isStep, told } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"
import * as Session from "./session.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const bash = (command: string) => ({ tool: "bash", input: { command, description: "Run" } })

const setRules = ({ id: sessionID }: Client, action: "allow" | "ask") =>
  Session.Service.use((sessions) =>
    sessions.addPermission({ sessionID, permission: [{ permission: "*", pattern: "*", action }] }),
  )

it.live("a session that allows everything lifts no ban of the agent's own", () =>
  chat(models, { config: { agent: { build: { permission: { bash: { "touch *": "deny" } } } } } }, (client) =>
    Effect.gen(function* () {
      yield* setRules(client, "allow")
      reply(bash("touch a"), bash("echo b > b"))
      reply({ text: "Done." })
      yield* client.say("Go")
      const [, working] = yield* client.messages
      expect(told(working!)).toEqual([expect.stringMatching(/^bash error: .*touch \*/s), "bash completed"])
      expect(readdirSync(client.directory)).toEqual(["b"])
    }),
  ),
)

it.live.each(["the chat itself", "a subagent"])("stricter rules count at once for the running step of %s", (worker) =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      const changed = Promise.withResolvers<void>()
      yield* setRules(client, "allow")
      if (worker === "a subagent") {
        reply({ tool: "task", input: { description: "Do", prompt: "Do it", subagent_type: "general" } })
      }
      reply({ text: "I will" }, { until: changed.promise }, bash("touch a"))
      const running = yield* Effect.forkChild(client.say("Go"))
      yield* waitFor(() => expect(client.heard("message.part.delta")).toHaveLength(1))
      yield* setRules(client, "ask")
      changed.resolve()
      yield* waitFor(() => expect(client.heard("permission.asked")).toHaveLength(1))
      const [{ id: requestID, patterns }] = client.heard("permission.asked")
      expect(patterns).toEqual(["touch a"])
      reply({ text: "I may not." })
      yield* Permission.use.reply({ requestID, reply: "reject" })
      yield* Fiber.join(running)
      expect(readdirSync(client.directory)).toEqual([])
    }),
  ),
)
