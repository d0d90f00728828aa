// Lets a model that goes round in circles go on only with the user's consent.
import { type Course, callOf, type Result, STANDSTILL } from "@zodezidez/core/session/standstill"
import * as SessionV1 from "@zodezidez/core/v1/session"
import { Effect } from "effect"
import type * as Agent from "../../agent/agent.ts"
import * as Permission from "../../permission/index.ts"
import { currentRules } from "../current-rules.ts"
import { INVALID_TOOL } from "../llm/middleware.ts"
import type * as Session from "../session.ts"

const LOOP = "doom_loop"
const SEARCHES: ReadonlySet<string> = new Set(["glob", "grep"])

type Input = Readonly<Record<string, unknown>>

interface Services {
  readonly permissions: Permission.Interface
  readonly session: Session.Interface
  readonly partsOf: (messageID: SessionV1.MessageID) => Effect.Effect<ReadonlyArray<SessionV1.Part>>
}

const resultOf = (tool: string, { output, metadata, attachments = [] }: SessionV1.ToolStateCompleted): Result => {
  // Of too many results, a search gives others each time.
  if (SEARCHES.has(tool) && metadata.truncated === true) return { text: "" }
  // That of a subagent names its session, which is new each time.
  const text = typeof metadata.sessionId === "string" ? output.replace(metadata.sessionId, "") : output
  return { text, pictures: attachments.map(({ url }) => url) }
}

/** The calls of a step as the judge of its turn compares them. Those that have not begun yet are left out. */
export const callsOf = (parts: ReadonlyArray<SessionV1.Part>) =>
  parts.flatMap((part) => {
    if (part.type !== "tool" || part.state.status === "pending") return []
    const { tool, state } = part
    const hasWorked = state.status === "completed" && tool !== INVALID_TOOL
    const call = callOf(tool, state.input, hasWorked ? resultOf(tool, state) : undefined)
    // A subagent's standstill is its caller's too, and its time is the model's.
    const isStandstill = state.status === "error" && state.metadata?.isStandstill === true
    const hasWaited = "end" in state.time && state.metadata?.sessionId === undefined
    const seconds = hasWaited ? (state.time.end - state.time.start) / 1000 : 0
    return [{ ...call, isStandstill, seconds }]
  })

/** Fails when the user refuses, and when nobody may be asked. */
export const make = (
  { permissions, session, partsOf }: Services,
  { id: messageID, sessionID }: Pick<SessionV1.Assistant, "id" | "sessionID">,
  course: Course,
) => {
  /** So many calls of this message were there when the user last agreed. */
  let agreed = 0

  return Effect.fnUntraced(
    function* (name: string, input: Input, agent: Pick<Agent.Info, "permission">) {
      const calls = (yield* partsOf(messageID)).flatMap((part) =>
        part.type === "tool" && part.state.status !== "pending" ? [callOf(part.tool, part.state.input)] : [],
      )
      if (!course.isLoop(messageID, callOf(name, input), calls.slice(agreed))) return
      // The user is asked about the tool that the model has meant.
      const tool = name === INVALID_TOOL && typeof input.tool === "string" ? input.tool : name
      const { rootRuleset = [] } = yield* currentRules(session, sessionID, agent)
      // Whatever such a chat asks is agreed to without a look. The turn ends by itself.
      if (Permission.evaluate(LOOP, tool, rootRuleset).action === "allow") return
      const question = {
        permission: LOOP,
        patterns: [tool],
        // What a session allows is not meant for loops.
        ruleset: agent.permission,
        rootRuleset,
      }
      const decider = yield* permissions.decider(question)
      yield* permissions.ask({ ...question, sessionID, metadata: { tool, input }, always: [tool] })
      agreed = calls.length
      // A rule is no answer to this question: where it allows everything, the turn ends by itself.
      if (decider !== "rule") course.agree(messageID, decider === "user" ? "once" : "always")
    },
    Effect.catchTag("PermissionDeniedError", () => Effect.fail(new SessionV1.StandstillError({ message: STANDSTILL }))),
  )
}
