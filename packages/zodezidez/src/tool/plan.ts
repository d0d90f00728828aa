// The tool that ends planning: when the user approves the plan, the build agent carries it out.
import { relative } from "node:path"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Clock, Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as Provider from "../provider/provider.ts"
import * as Question from "../question/index.ts"
import * as Session from "../session/session.ts"
import { withSessionLock } from "../session/session-lock.ts"
import { ask } from "./question.ts"
import * as Tool from "./tool.ts"

const description = `Call this tool when you have finished planning and the plan is ready to be carried out.

It asks the user whether to switch to the build agent, which then implements the plan.

Call it:
- After you have written the complete plan to the plan file
- After you have clarified all questions with the user
- When you are confident that the plan is ready

Do NOT call it:
- Before the plan in the plan file is final
- While questions are still open
- When the user has said that they want to go on planning`

/**
 * `custom: false` leaves the user just these two labels. `execute` compares the answer with "Yes",
 * so the label must change there too.
 */
const approval = (path: string): Question.Info => ({
  question: `Plan at ${path} is complete. Would you like to switch to the build agent and start implementing?`,
  header: "Build Agent",
  custom: false,
  options: [
    { label: "Yes", description: "Switch to build agent and start implementing the plan" },
    { label: "No", description: "Stay with plan agent to continue refining the plan" },
  ],
})

/**
 * The tool doesn't run the build agent itself. It leaves a user message in the session that is
 * addressed to that agent, and then ends its own call.
 */
export const PlanExitTool = Tool.define(
  "plan_exit",
  Effect.gen(function* () {
    const sessions = yield* Session.Service
    const questions = yield* Question.Service
    const providers = yield* Provider.Service

    /** The model that the user is working with. */
    const currentModel = Effect.fnUntraced(function* (sessionID: SessionV1.SessionInfo["id"]) {
      const latest = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "user")
      // The role is tested again because the search's predicate doesn't narrow the type. A session
      // without a user message falls back to the provider's default model.
      return latest?.info.role === "user" ? latest.info.model : yield* providers.defaultModel()
    })

    const execute = Effect.fn("PlanExitTool.execute")(function* (_: unknown, context: Tool.ToolContext) {
      const { sessionID } = context
      const instance = yield* InstanceState.context
      // Relative to the worktree, for display in the question and in the message: with the
      // worktree `/w`, a plan at `/w/plans/a.md` is shown as `plans/a.md`.
      const path = relative(instance.worktree, Session.plan(yield* sessions.get(sessionID), instance))
      // One question was asked, so there is one answer, itself a list of the chosen labels.
      const [answer] = yield* ask(questions, context, [approval(path)])
      // "No" fails the call, and so does an empty or missing answer. Nothing has been stored by
      // then, so the session stays with its present agent.
      if (answer?.[0] !== "Yes") return yield* new Question.RejectedError()

      // `agent` is what makes the switch, while the model is carried over from the user's message,
      // so that approving a plan doesn't change it.
      const request: SessionV1.User = {
        id: SessionV1.MessageID.ascending(),
        sessionID,
        role: "user",
        time: { created: yield* Clock.currentTimeMillis },
        agent: "build",
        model: yield* currentModel(sessionID),
      }
      const text = `The plan at ${path} has been approved, you can now edit files. Execute the plan`
      // The lock is taken just for storing the message. The question was answered before, so a
      // user who takes long to decide doesn't hold up the session's other work.
      yield* withSessionLock(sessionID)(sessions.addMessage(request, [{ type: "text", text, synthetic: true }]))
      // The output tells the model to wait, because the instruction to carry out the plan is in
      // the stored message and not in this result.
      return {
        title: "Switching to build agent",
        output: "User approved switching to build agent. Wait for further instructions.",
        metadata: {},
      }
    })

    return { description, parameters: Schema.Struct({}), execute }
  }),
)
