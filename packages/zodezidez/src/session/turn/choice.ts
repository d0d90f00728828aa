// Which agent and which model work for a session. Whoever asks for one that is not there hears what there is instead.
import { NamedError } from "@zodezidez/core/util/error"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Provider from "../../provider/provider.ts"
import { rootOf } from "../current-rules.ts"
import * as Session from "../session.ts"
import { reasonOf } from "./attempt.ts"

/** The names to choose from, behind the message that a name is not known. */
export const notFound = (kind: "Agent" | "Command", name: string, names: ReadonlyArray<string>) => {
  const hint = names.length > 0 ? ` Available ${kind.toLowerCase()}s: ${names.join(", ")}` : ""
  return new NamedError.Unknown({ message: `${kind} not found: "${name}".${hint}` })
}

const told = new WeakSet<Error>()

/** Whether clients have heard of the failure already, so that nobody else has to tell them. */
export const isTold = (failure: unknown) => failure instanceof Error && told.has(failure)

/** All failures are defects. */
export const make = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const events = yield* EventV2Bridge.Service
  const providers = yield* Provider.Service
  const sessions = yield* Session.Service

  const announce = (sessionID: SessionID, message: string) =>
    events.publish(V1.Event.Error, { sessionID, error: new NamedError.Unknown({ message }).toObject() })

  /** Tells clients what went wrong, and ends the work with it. */
  const refuse = (sessionID: SessionID, error: Error) => {
    told.add(error)
    return Effect.andThen(announce(sessionID, reasonOf(error)), Effect.die(error))
  }

  const getAgent = Effect.fnUntraced(function* (sessionID: SessionID, name: string) {
    const root = yield* rootOf(sessions, yield* Effect.orDie(sessions.get(sessionID)))
    const agent = yield* agents.get(name, root?.permission)
    if (agent) return agent
    const visible = (yield* agents.list()).filter(({ hidden }) => !hidden)
    return yield* refuse(
      sessionID,
      notFound(
        "Agent",
        name,
        visible.map((each) => each.name),
      ),
    )
  })

  return {
    announce,
    refuse,
    getAgent,

    /** The named agent, or the default. */
    chooseAgent: (sessionID: SessionID, name: string | undefined) =>
      name === undefined ? agents.defaultInfo() : getAgent(sessionID, name),

    getModel: Effect.fn("SessionPrompt.getModel")(function* (
      { providerID, modelID }: Provider.ModelRef,
      sessionID: SessionID,
    ) {
      return yield* providers.getModel(providerID, modelID).pipe(Effect.catch((error) => refuse(sessionID, error)))
    }),

    /** For messages that neither say what they want nor have an agent that does. */
    currentModel: Effect.fnUntraced(function* (sessionID: SessionID): Effect.fn.Return<V1.User["model"]> {
      const { model } = yield* Effect.orDie(sessions.get(sessionID))
      if (model) {
        const { id: modelID, providerID, variant } = model
        return { providerID, modelID, ...(variant && variant !== "default" && { variant }) }
      }
      const latest = yield* Effect.orDie(sessions.findMessage(sessionID, ({ info }) => info.role === "user"))
      return latest?.info.role === "user" ? latest.info.model : yield* Effect.orDie(providers.defaultModel())
    }),
  }
})
export type Choice = Effect.Success<typeof make>
