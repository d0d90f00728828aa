// Makes the message that a prompt becomes. It is complete before the session hears of it: reading files and resources
// may take long, and may fail.
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Schema, type Types } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as Config from "../../config/config.ts"
import * as Image from "../../image/image.ts"
import * as Plugin from "../../plugin/index.ts"
import * as Provider from "../../provider/provider.ts"
import { Room } from "../../tool/truncate.ts"
import { currentRules } from "../current-rules.ts"
import * as Instruction from "../instruction.ts"
import { spare } from "../overflow.ts"
import type { ModelRef, PromptInput } from "../prompt-input.ts"
import * as Session from "../session.ts"
import type { Choice } from "./choice.ts"
import * as UserPart from "./user-part.ts"

export interface Origin {
  /** The prompt is for a subagent. Files are read under its session's rules. */
  readonly isFromModel: boolean
}

/**
 * What create hands back. The message and its parts carry their final ids, but nothing in this
 * code has stored them.
 */
export interface Draft {
  readonly info: V1.User
  readonly parts: ReadonlyArray<V1.Part>
}

/**
 * Schema.toType checks a value against the decoded form without converting it, and errors "all"
 * collects every problem instead of the first. The decoded value is not used: check only logs
 * failures.
 */
const decodeMessage = Schema.decodeUnknownEffect(Schema.toType(V1.User), { errors: "all" })
const decodePart = Schema.decodeUnknownEffect(Schema.toType(V1.Part), { errors: "all" })

const isSameModel = (a: ModelRef, b: ModelRef) => a.providerID === b.providerID && a.modelID === b.modelID

export const make = Effect.fnUntraced(function* (choice: Choice) {
  const config = yield* Config.Service
  const images = yield* Image.Service
  const instruction = yield* Instruction.Service
  const plugin = yield* Plugin.Service
  const providers = yield* Provider.Service
  const sessions = yield* Session.Service
  const resolve = yield* UserPart.make(choice)

  /** The agent's variant belongs to the agent's model. */
  const ownVariant = Effect.fnUntraced(function* ({ model: own, variant }: Agent.Info, model: ModelRef) {
    // An agent set to one model with a variant gives no variant to a prompt that names another
    // model, where the same name could mean something else or nothing.
    if (!variant || !own || !isSameModel(own, model)) return undefined
    const record = yield* Effect.orElseSucceed(providers.getModel(own.providerID, own.modelID), () => undefined)
    // Looks at own keys only, so a variant that happens to be called "toString" isn't found on the
    // prototype. An unknown model has no variants, and the prompt goes on without one.
    return Object.hasOwn(record?.variants ?? {}, variant) ? variant : undefined
  })

  const begin = Effect.fnUntraced(function* (input: PromptInput, agent: Agent.Info) {
    const { sessionID, tools, system, format } = input
    // The prompt's choice comes before the agent's, and the session's current model is looked up
    // only when both are missing. The variant follows from the model found here, so this has to
    // come first.
    const model = input.model ?? agent.model ?? (yield* choice.currentModel(sessionID))
    const variant = input.variant ?? (yield* ownVariant(agent, model))
    return {
      id: V1.MessageID.ascending(input.messageID),
      sessionID,
      role: "user",
      time: { created: Date.now() },
      agent: Agent.keyOf(agent),
      model: { providerID: model.providerID, modelID: model.modelID, ...(variant !== undefined && { variant }) },
      ...(tools && { tools }),
      ...(system !== undefined && { system }),
      ...(format && { format }),
    } satisfies V1.User
  })

  /** What the contents of a prompt's files may take. The user wants them seen, so one file may take most of it. */
  const roomFor = Effect.fnUntraced(function* ({ providerID, modelID }: ModelRef) {
    const model = yield* Effect.orElseSucceed(providers.getModel(providerID, modelID), () => undefined)
    // For a model that can't be looked up the room is unlimited. Its files are then stored uncut,
    // and the prompt doesn't fail because of the lookup.
    return new Room(model ? spare({ cfg: yield* config.get(), model }) : Number.POSITIVE_INFINITY, 0.75)
  })

  // An image stays as it is when no resizer is available. Other errors of normalize are not caught
  // here and fail the prompt.
  const fit = (part: V1.Part) =>
    part.type === "file" && part.mime.startsWith("image/")
      ? Effect.catchTag(images.normalize(part), "ImageResizerUnavailableError", () => Effect.succeed(part))
      : Effect.succeed(part)

  /** Plugins may have left anything. It is stored all the same: a prompt must not get lost. */
  const check = Effect.fnUntraced(function* ({ info, parts }: Draft) {
    const { id: messageID, sessionID, agent, model } = info
    yield* Effect.catch(decodeMessage(info), (cause) =>
      Effect.logError("invalid user message before save", { sessionID, messageID, agent, model, cause }),
    )
    // Each part is checked by itself, so the log names every invalid part with its index and id,
    // not just the first one.
    for (const [index, part] of parts.entries()) {
      const about = { sessionID, messageID, partID: part.id, partType: part.type, index }
      yield* Effect.catch(decodePart(part), (cause) =>
        Effect.logError("invalid user part before save", { ...about, cause: errorMessage(cause), part }),
      )
    }
  })

  const create = Effect.fn("SessionPrompt.createUserMessage")(function* (input: PromptInput, { isFromModel }: Origin) {
    const { sessionID, model, messageID, variant } = input
    const agent = yield* choice.chooseAgent(sessionID, input.agent)
    const info = yield* begin(input, agent)
    // Once the message has an id, the rest runs as an inner effect, so that instruction.clear is
    // called for this id on success, failure and interruption alike.
    return yield* Effect.gen(function* () {
      // An effect that is not run here. The code that reads files runs it whenever a permission is
      // asked for. For a prompt of the user it stays undefined, and nothing is asked.
      const rules = isFromModel ? currentRules(sessions, sessionID, agent) : undefined
      // One Room is shared by all parts of the prompt, so several large files are measured
      // together and not each against the full space.
      const target = { message: info, agent, rules, room: yield* roomFor(info.model) }
      // Parts are read at the same time, but the results keep the order of the prompt, so contents
      // stay beside what they belong to.
      const resolved = yield* Effect.forEach(input.parts, (part) => resolve(part, target), {
        concurrency: "unbounded",
      })
      // One part may have become several, such as a note, a text and the file. Ids are given only
      // after flattening, in the final order.
      const parts = resolved
        .flat()
        .map((part) => ({ ...part, id: V1.PartID.ascending(part.id), sessionID, messageID: info.id }) as V1.Part)
      // What the prompt asked for, with gaps left undefined, in contrast to the message, where
      // agent and model are already filled in.
      const given = { sessionID, agent: input.agent, model, messageID, variant }
      // Plugins get the same message and array that are used below, so changes made in place are
      // kept. This has to come before fit and check, or images that a plugin adds would be neither
      // resized nor checked.
      yield* plugin.trigger("chat.message", given, { message: info, parts } as Types.DeepMutable<any>)
      const draft: Draft = { info, parts: yield* Effect.forEach(parts, fit) }
      yield* check(draft)
      return draft
    }).pipe(Effect.ensuring(instruction.clear(info.id)))
  })

  return { create }
})
