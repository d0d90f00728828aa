// One step of a session's work: a single model call with the tools that it uses, written into one assistant message.
import { MAX_STEPS_PROMPT } from "@zodezidez/core/session/max-steps"
import type { Course } from "@zodezidez/core/session/standstill"
import * as V1 from "@zodezidez/core/v1/session"
import { Effect } from "effect"
import type * as Agent from "../../agent/agent.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Plugin from "../../plugin/index.ts"
import type * as Provider from "../../provider/provider.ts"
import type { PromptOps } from "../../tool/prompt-ops.ts"
import * as SessionCompaction from "../compaction.ts"
import { currentRules } from "../current-rules.ts"
import * as Instruction from "../instruction.ts"
import * as MessageV2 from "../message-v2.ts"
import * as SessionProcessor from "../processor.ts"
import * as Session from "../session.ts"
import * as SessionSummary from "../summary.ts"
import * as SystemPrompt from "../system.ts"
import * as SessionTools from "../tools.ts"
import type { Answer } from "./answer.ts"
import {
  createStructuredOutputTool,
  STRUCTURED_OUTPUT_SYSTEM_PROMPT,
  STRUCTURED_OUTPUT_TOOL,
} from "./structured-output.ts"

export interface Step {
  readonly session: Session.Info
  readonly user: V1.User
  /** Stored, and still empty. */
  readonly answer: Answer
  readonly agent: Agent.Info
  readonly model: Provider.Model
  /** What the model sees, oldest first. */
  readonly history: ReadonlyArray<V1.WithParts>
  /** Whether the run has only begun. */
  readonly isFirst: boolean
  /** Whether the agent may take no further one in this run. */
  readonly isLast: boolean
  readonly course: Course
  readonly promptOps: PromptOps
  /** Takes the snapshot with which a step ends to the next one of its run. */
  readonly relay: { closing?: SessionProcessor.CreateInput["closing"] }
}

/** "break" when the work is done, or can't go on; "again" when the history must become shorter for the step. */
export type Outcome = "continue" | "break" | "again"

/**
 * Looks up the services once and returns the function that runs a step. The scope is the one in
 * which this is set up, so work forked into it isn't tied to the step that started it.
 */
export const make = Effect.gen(function* () {
  const compaction = yield* SessionCompaction.Service
  const events = yield* EventV2Bridge.Service
  const instruction = yield* Instruction.Service
  const plugin = yield* Plugin.Service
  const processors = yield* SessionProcessor.Service
  const prompts = yield* SystemPrompt.Service
  const sessions = yield* Session.Service
  const summaries = yield* SessionSummary.Service
  const toolSets = yield* SessionTools.Service
  const scope = yield* Effect.scope

  /** What the model is told beside the conversation, and the conversation. */
  const gather = Effect.fnUntraced(function* ({ agent, model, session, history }: Step) {
    // The five sources are read side by side, but the results come in the order of the list, which
    // also fixes the order of the system texts.
    const [environment, instructions, mcp, skills, messages] = yield* Effect.all(
      [
        prompts.environment(model),
        instruction.system(),
        prompts.mcp(agent, session.permission),
        prompts.skills(agent),
        MessageV2.toModelMessagesEffect(history, model),
      ],
      { concurrency: "unbounded" },
    )
    const system = [...environment, ...instructions, mcp, skills].filter((text) => text !== undefined)
    return { system, messages }
  })

  // Sets the error on the shared answer object as well as in the store, so that the loop, which
  // holds the same object, sees it too. Gives "break", since no further step can mend such an
  // answer.
  const fail = Effect.fnUntraced(function* (answer: Answer, error: V1.AssistantError) {
    answer.error = error
    yield* sessions.updateMessage({ ...answer })
    return "break" as const
  })

  // Prepares tools and texts, lets the processor make the model call, and then judges the answer.
  // The checks at the end depend on their order: an answer in the requested form wins over
  // everything, then come blocked or formless answers, then the step limit, and last the need for
  // a shorter history.
  const run = Effect.fnUntraced(function* (step: Step): Effect.fn.Return<Outcome> {
    const { session, user, answer, agent, model, promptOps, relay, course, isLast } = step
    const { id: sessionID, permission, parentID: parentSessionID } = session
    const format = user.format?.type === "json_schema" ? user.format : undefined
    const { closing } = relay
    const processor = yield* processors.create({ assistantMessage: answer, sessionID, model, closing, course })

    // A copy, because plugins get this very array below and may change it in place. What they
    // leave in it is what the model is sent.
    const history = [...step.history]
    // True if the prompt being answered has an agent part itself; such parts in older prompts
    // don't count.
    const bypassAgentCheck = history.some(
      ({ info, parts }) => info.id === user.id && parts.some(({ type }) => type === "agent"),
    )
    const tools = yield* toolSets.resolve({
      ...{ agent, session, model, processor, bypassAgentCheck, promptOps },
      messages: history,
      rules: currentRules(sessions, sessionID, agent),
    })
    // Wrapped in an object, so that a given answer of null or another falsy value still counts as
    // given.
    let structured: { readonly answer: unknown } | undefined
    if (format) {
      const onSuccess = (given: unknown) => {
        structured = { answer: given }
      }
      // Added after the other tools are resolved, so it takes the place of one with the same name.
      tools[STRUCTURED_OUTPUT_TOOL] = yield* Effect.promise(() =>
        createStructuredOutputTool({ schema: format.schema, onSuccess }),
      )
    }
    // Once for each run, not for each step. It runs beside the model call, and a failure is only
    // logged.
    if (step.isFirst) {
      const summarize = summaries.summarize({ sessionID, messageID: user.id })
      yield* Effect.forkIn(Effect.ignoreCause(summarize, { log: "Warn", message: "failed to summarize turn" }), scope)
    }
    yield* plugin.trigger("experimental.chat.messages.transform", {}, { messages: history as never })
    const { system, messages } = yield* gather({ ...step, history })

    // With a requested form the model has to call some tool, since plain text couldn't be used. In
    // the last step the notice about the limit goes behind the whole conversation.
    const outcome = yield* processor.process({
      ...{ user, agent, sessionID, parentSessionID, permission, tools, model },
      system: format ? [...system, STRUCTURED_OUTPUT_SYSTEM_PROMPT] : system,
      messages: isLast ? [...messages, { role: "assistant", content: MAX_STEPS_PROMPT }] : messages,
      ...(format && { toolChoice: "required" }),
    })
    // Handed on before the outcome is judged, because any of the returns below may end the step.
    relay.closing = processor.closing()

    if (structured) {
      answer.structured = structured.answer
      // An answer that ends with "tool-calls" and has a call among its parts, or that has no
      // finish, counts as unanswered when the history is read again. With "stop" the prompt is
      // settled.
      if (!answer.finish || answer.finish === "tool-calls") answer.finish = "stop"
      yield* sessions.updateMessage({ ...answer })
      return "break"
    }
    const { finish, error } = answer
    // Only a proper end is looked at here. After "tool-calls" or "unknown" the model may still go
    // on, and an answer that already has an error keeps it.
    if (finish && finish !== "tool-calls" && finish !== "unknown" && !error) {
      if (finish === "content-filter") {
        const message = "The response was blocked by the provider's content filter"
        const blocked = new V1.ContentFilterError({ message }).toObject()
        yield* fail(answer, blocked)
        yield* events.publish(V1.Event.Error, { sessionID, error: blocked })
        return "break"
      }
      // The model has ended without calling the tool for the form, so its text can't serve as the
      // answer.
      if (format) {
        const message = "Model did not produce structured output"
        return yield* fail(answer, new V1.StructuredOutputError({ message, retries: 0 }).toObject())
      }
    }
    // Without a finish the model never completed an answer, so the history was too long for the
    // request itself. With one, the answer stands and the history is shortened only for what
    // follows.
    const isRefused = outcome === "compact" && !finish
    // A refused last step must get past this line, or the limit would end the run without an
    // answer. With a limit of 3 and 2 steps taken, a refusal gives "again", the count stays at 2,
    // and the repeated step is the last one once more.
    if (outcome === "stop" || (isLast && !isRefused)) return "break"
    if (outcome === "continue") return "continue"
    yield* compaction.create({ sessionID, agent: user.agent, model: user.model, auto: true, overflow: isRefused })
    return isRefused ? "again" : "continue"
  })

  // Clears what the instruction service keeps for this answer, also when the step fails or is
  // interrupted.
  return (step: Step) => Effect.ensuring(run(step), instruction.clear(step.answer.id))
})
