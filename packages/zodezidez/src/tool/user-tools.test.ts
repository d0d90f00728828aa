// The tools by which a model talks to the user and to its session.
import { it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Provider from "../provider/provider.ts"
import * as Question from "../question/index.ts"
import * as Session from "../session/session.ts"
import * as SessionTodo from "../session/todo.ts"
import { userMessage, withDatabase } from "../testing/session.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import { InvalidTool } from "./invalid.ts"
import { PlanExitTool } from "./plan.ts"
import { QuestionTool } from "./question.ts"
import { TodoWriteTool } from "./todo.ts"
import * as Tool from "./tool.ts"

/**
 * The whole argument list of ask, so that a test can check the abort signal that is passed beside
 * the question.
 */
type Asked = Parameters<Question.Interface["ask"]>

/** A user who gives these answers. */
const user = (answers: ReadonlyArray<Question.Answer>, asked: Array<Asked> = []) =>
  Layer.mock(Question.Service, {
    ask: (...question) => {
      // Recorded before the answer is given, so a test that ends in a refusal can still look at
      // what was asked.
      asked.push(question)
      return Effect.succeed(answers)
    },
  })

const call = <R>(tool: Effect.Effect<Tool.Tool, never, R>, args: unknown, context: Partial<Tool.ToolContext> = {}) =>
  Effect.flatMap(Effect.flatMap(tool, Tool.init), ({ execute }) => execute(args, toolContext(context))).pipe(
    Effect.provide(toolServices),
  )

const link = { messageID: "msg_test", callID: "call_test" }

it.effect("question: the user may always answer in own words, and an abort takes the question back", () => {
  const asked: Array<Asked> = []
  const { signal: abort } = new AbortController()
  const question = (text: string) => ({ question: text, header: "H", options: [{ label: "A", description: "a" }] })
  return Effect.gen(function* () {
    // The first question carries a custom: false of the model's own. The expectation on what was
    // asked lists both questions without it, so the model cannot forbid a free answer this way.
    const questions = [{ ...question("One?"), custom: false }, question("Two?")]
    // Two questions get a single list of answers. The picks "A" and "B" of the first are joined
    // with a comma, the second becomes "Unanswered", and the metadata keep just the list that the
    // user gave.
    expect(yield* call(QuestionTool, { questions }, { abort })).toMatchObject({
      title: "Asked 2 questions",
      output: `User has answered your questions: "One?"="A, B", "Two?"="Unanswered". You can now continue with the user's answers in mind.`,
      metadata: { answers: [["A", "B"]] },
    })
    // The second argument is the very signal of the tool's context, which lets the question
    // service withdraw the question when the call is aborted.
    expect(asked).toEqual([
      [{ sessionID: "ses_test", questions: [question("One?"), question("Two?")], tool: link }, abort],
    ])
    expect((yield* Effect.flip(call(QuestionTool, { questions: [] }))).message).toBe("Ask at least one question")
  }).pipe(Effect.provide(user([["A", "B"]], asked)))
})

it.effect("todowrite: stores the list, and counts what is left to do", () => {
  const todos = ["pending", "completed", "cancelled"].map((status) => ({ content: "c", status, priority: "low" }))
  const stored: Array<unknown> = []
  const lists = Layer.mock(SessionTodo.Service, { update: (list) => Effect.sync(() => void stored.push(list)) })
  return Effect.gen(function* () {
    const output = JSON.stringify(todos, null, 2)
    expect(yield* call(TodoWriteTool, { todos })).toMatchObject({ title: "2 todos", output, metadata: { todos } })
    const refused = new Error("no")
    // A refused permission comes out as the same error object, not wrapped in another.
    expect(yield* Effect.flip(call(TodoWriteTool, { todos: [] }, { ask: () => Effect.fail(refused) }))).toBe(refused)
    expect(stored).toEqual([{ sessionID: "ses_test", todos }])
  }).pipe(Effect.provide(lists))
})

it.effect("invalid: tells the model what was wrong", () =>
  Effect.gen(function* () {
    const { title, output } = yield* call(InvalidTool, { tool: "reed", error: "no such tool" })
    expect([title, output]).toEqual(["Invalid Tool", "The arguments provided to the tool are invalid: no such tool"])
  }),
)

describe("plan_exit", () => {
  // Stands for the default model, which is expected where the session has no user message to take
  // a model from.
  const fallback = { providerID: "p", modelID: "default" } as Provider.ModelRef
  const provider = Layer.mock(Provider.Service, { defaultModel: () => Effect.succeed(fallback) })

  /** Ends the planning of a new session, and gives what was asked and the messages that the session has then. */
  const exit = (answers: ReadonlyArray<Question.Answer>, model?: { modelID: string }) => {
    // A fresh list for each run, since one test ends the planning twice.
    const asked: Array<Asked> = []
    return Effect.gen(function* () {
      const sessions = yield* Session.Service
      const { id: sessionID, slug, time } = yield* sessions.create()
      // With a model given, the session starts with one user message that names it. The slice
      // below takes that message off again, so that added holds just what the tool wrote.
      if (model) yield* sessions.addMessage(userMessage(sessionID, { model: { ...fallback, ...model } as never }))
      // Turns a failure into a value, so that the messages can still be read after a refusal.
      const result = yield* Effect.result(call(PlanExitTool, {}, { sessionID }))
      const added = (yield* sessions.messages({ sessionID })).slice(model ? 1 : 0)
      return { asked, result, added, path: `.zodezidez/plans/${time.created}-${slug}.md` }
    }).pipe(Effect.provide([user(answers, asked), provider]), Effect.provide(withDatabase(Session.node)))
  }

  it.effect("hands an approved plan to the build agent and the user's model", () =>
    Effect.gen(function* () {
      const { asked, added, path, result } = yield* exit([["Yes"]], { modelID: "mine" })
      expect(result).toMatchObject({ success: { title: "Switching to build agent" } })
      expect(asked[0]?.[0]).toMatchObject({ questions: [{ custom: false, header: "Build Agent" }], tool: link })
      // The question must name the plan's file, whose path is made of the session's creation time
      // and its slug.
      expect(asked[0]?.[0].questions[0]?.question).toMatch(`Plan at ${path} is complete. Would`)
      const text = `The plan at ${path} has been approved, you can now edit files. Execute the plan`
      expect(added).toMatchObject([
        { info: { role: "user", agent: "build", model: { modelID: "mine" } }, parts: [{ text, synthetic: true }] },
      ])
      // The same approval in a session without messages: the new message then gets the provider's
      // default model.
      expect((yield* exit([["Yes"]])).added).toMatchObject([{ info: { model: fallback } }])
    }),
  )

  // Each row wraps its answers once more. In turn they are: "No", a question with nothing picked,
  // no answer at all, and a text that merely begins with "Yes". Just the exact "Yes" may start the
  // build.
  it.effect.each([[[["No"]]], [[[]]], [[]], [[["Yes, but smaller"]]]])("takes %j for a no", ([answers]) =>
    Effect.gen(function* () {
      const { added, result } = yield* exit(answers as ReadonlyArray<Question.Answer>)
      // The empty list matters as much as the error: after a no, no message may be left that would
      // set the build agent to work.
      expect([added, result]).toMatchObject([[], { failure: new Question.RejectedError() }])
    }),
  )
})
