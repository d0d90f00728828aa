// Gives a new session a title in the words of a small model.
import { head } from "@zodezidez/core/util/cut"
import type * as V1 from "@zodezidez/schema/v1/session"
import type { ModelMessage } from "ai"
import { Effect, Stream } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as Provider from "../../provider/provider.ts"
import * as LLM from "../llm.ts"
import * as MessageV2 from "../message-v2.ts"
import * as Session from "../session.ts"

export interface Input {
  readonly session: Session.Info
  /** What the user works with. */
  readonly model: Provider.ModelRef
  readonly history: ReadonlyArray<V1.WithParts>
}

const MAX_LENGTH = 100

const withoutThoughts = (text: string) => {
  const end = text.lastIndexOf("</think>")
  // No thought ends after the last "</think>", and searching there for an end could take long.
  const last = end < 0 ? 0 : end + "</think>".length
  return text.slice(0, last).replace(/<think>[\s\S]*?<\/think>\s*/g, "") + text.slice(last).trimStart()
}

/** The first line of a model's answer. */
export const titleOf = (answer: string): string | undefined => {
  const line = withoutThoughts(answer)
    .split("\n")
    .map((each) => each.trim())
    .find((each) => each !== "")
  if (!line || line.length <= MAX_LENGTH) return line
  return `${head(line, MAX_LENGTH - 3)}...`
}

/** Something that the user has written or attached, not only what the engine has added. */
const isReal = ({ info, parts }: V1.WithParts) =>
  info.role === "user" && parts.some((part) => part.type !== "text" || !part.synthetic)

const subtaskPrompts = ({ parts }: V1.WithParts) => {
  const prompts = parts.flatMap((part) => (part.type === "subtask" ? [part.prompt] : []))
  return prompts.length > 0 && prompts.length === parts.length ? prompts.join("\n") : undefined
}

export const make = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const llm = yield* LLM.Service
  const providers = yield* Provider.Service
  const sessions = yield* Session.Service

  const chooseModel = Effect.fnUntraced(function* ({ model: own }: Agent.Info, used: Provider.ModelRef) {
    if (own) return yield* providers.getModel(own.providerID, own.modelID)
    return (
      (yield* providers.getSmallModel(used.providerID)) ?? (yield* providers.getModel(used.providerID, used.modelID))
    )
  })

  const store = Effect.fnUntraced(function* ({ id: sessionID, workspaceID }: Session.Info, title: string) {
    // The user may have named the session meanwhile, or moved it to a server that now writes its history alone.
    const current = yield* sessions.get(sessionID)
    if (current.workspaceID !== workspaceID || !Session.isDefaultTitle(current.title)) return
    yield* sessions.setTitle({ sessionID, title })
  })

  /** Does nothing for a session that has a title, and where the user has said more than one thing. */
  return Effect.fn("SessionPrompt.ensureTitle")(function* ({ session, model: used, history }: Input) {
    if (session.parentID || !Session.isDefaultTitle(session.title)) return
    const [first, ...others] = history.filter(isReal)
    if (first?.info.role !== "user" || others.length > 0) return
    const agent = yield* agents.get("title")
    if (!agent) return
    const model = yield* chooseModel(agent, used)

    const tasks = subtaskPrompts(first)
    const conversation: ReadonlyArray<ModelMessage> =
      tasks === undefined
        ? yield* MessageV2.toModelMessagesEffect(history.slice(0, history.indexOf(first) + 1), model)
        : [{ role: "user", content: tasks }]
    const answer = yield* llm
      .stream({
        agent,
        user: first.info,
        system: [],
        small: true,
        tools: {},
        model,
        sessionID: session.id,
        retries: 2,
        messages: [{ role: "user", content: "Generate a title for this conversation:\n" }, ...conversation],
      })
      .pipe(
        Stream.runFold(
          () => "",
          (text, event) => (event.type === "text-delta" ? text + event.text : text),
        ),
      )
    const title = titleOf(answer)
    if (title) yield* store(session, title)
  })
})
