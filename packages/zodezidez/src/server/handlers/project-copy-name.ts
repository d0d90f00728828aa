// Has a small model name a copy of a project after its task. Without a task or an answer the name is a random one.
import * as Slug from "@zodezidez/core/util/slug"
import { Clock, Effect, Stream } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import type * as Agent from "../../agent/agent.ts"
import * as Provider from "../../provider/provider.ts"
import * as LLM from "../../session/llm.ts"
import { MessageID, SessionID } from "../../session/schema.ts"
import { slugify } from "../../worktree/slug.ts"
import { ProjectCopyNameApi } from "../groups/project-copy-name.ts"

const agent: Agent.Info = {
  name: "project-copy-name",
  mode: "primary",
  permission: [],
  options: {},
  native: true,
  prompt: "",
}

export const projectCopyNameHandlers = HttpApiBuilder.group(
  ProjectCopyNameApi,
  "projectCopyName",
  Effect.fnUntraced(function* (handlers) {
    const llm = yield* LLM.Service
    const providers = yield* Provider.Service

    // Sends one user message without tools or system texts and waits for the whole answer.
    // Failures are left to the caller, which has a fallback for them.
    const ask = Effect.fnUntraced(function* (task: string) {
      const usual = yield* providers.defaultModel()
      // The small model comes from the same provider as the default one, and the default model
      // itself steps in when that provider has no small one.
      const model =
        (yield* providers.getSmallModel(usual.providerID)) ??
        (yield* providers.getModel(usual.providerID, usual.modelID))
      // The stream and its user message have to carry the same session, so the ID is made once for
      // both.
      const sessionID = SessionID.descending()
      const answer = llm.stream({
        ...{ agent, model, sessionID, system: [], small: true, tools: {}, retries: 2 },
        user: {
          id: MessageID.ascending(),
          sessionID,
          role: "user",
          time: { created: yield* Clock.currentTimeMillis },
          agent: agent.name,
          model: { providerID: model.providerID, modelID: model.id },
        },
        messages: [{ role: "user", content: `Generate a short 2-3 word name that describes this task:\n${task}` }],
      })
      const events = yield* Stream.runCollect(answer)
      // Events other than text deltas add an empty string, so only the text itself ends up in the
      // name.
      return events
        .map((event) => (event.type === "text-delta" ? event.text : ""))
        .join("")
        .trim()
    })

    return handlers.handleAll({
      generateName: Effect.fn("ProjectCopyHttpApi.generateName")(function* ({ params: { projectID }, payload }) {
        // A missing context gives `undefined` and a blank one an empty string. Both are falsy, so
        // no model is asked.
        const task = payload.context?.trim()
        // Catching the whole cause covers defects as well as failures. The route then logs a
        // warning and goes on with an empty answer instead of failing.
        const answer =
          task &&
          (yield* Effect.catchCause(ask(task), (cause) =>
            Effect.as(Effect.logWarning("project copy name generation failed", { projectID }, cause), ""),
          ))
        // The limit drops what follows the third word: "Fix login page now" becomes "Fix login
        // page" before it is made a slug.
        return { name: answer ? slugify(answer.split(/\s+/, 3).join(" ")) : Slug.create() }
      }),
    })
  }),
)
