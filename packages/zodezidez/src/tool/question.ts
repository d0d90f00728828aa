// The tool that puts multiple-choice questions to the user.
import { Effect, Schema } from "effect"
import * as Question from "../question/index.ts"
import * as Tool from "./tool.ts"

const description = `Asks the user questions while you work, and waits for the answers. Use it to:
1. Gather the user's preferences or requirements
2. Clarify instructions that could mean several things
3. Get decisions on implementation choices as you meet them
4. Offer the user a choice about which direction to take

Usage notes:
- With \`custom\` on, which is the default, a "Type your own answer" option is added automatically. Don't add an "Other" or catch-all option of your own
- Answers come back as lists of labels. Set \`multiple\` to true to let the user choose more than one
- If you recommend an option, put it first and end its label with "(Recommended)"`

/**
 * An empty list passes this schema; `execute` refuses it with a message of its own.
 */
const Parameters = Schema.Struct({
  questions: Schema.Array(Question.Prompt).annotate({ description: "Questions to ask" }),
})

/** Asks for a tool call. A question that the user dismisses fails the call. */
export const ask = (
  service: Question.Interface,
  context: Tool.ToolContext,
  questions: ReadonlyArray<Question.Info>,
) => {
  const { sessionID, messageID, callID, abort } = context
  // Ties the question to the tool call that asks it. Without a call ID the whole `tool` field is
  // left out, since the message ID alone would not identify a call.
  const tool = callID === undefined ? {} : { tool: { messageID, callID } }
  // The signal goes along so that the question service learns when the call is aborted while the
  // user is still thinking.
  return service.ask({ sessionID, questions, ...tool }, abort)
}

export const QuestionTool = Tool.define(
  "question",
  Effect.gen(function* () {
    const service = yield* Question.Service

    const execute = Effect.fn("QuestionTool.execute")(function* (
      { questions }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      if (questions.length === 0) return yield* Tool.fail("Ask at least one question")
      const answers = yield* ask(service, context, questions)
      // Answers belong to questions by position. The labels `Red` and `Blue` for "Color?" give
      // `"Color?"="Red, Blue"`. `||` and not `??` is needed, because an empty list joins to an
      // empty string, which must also read "Unanswered".
      const pairs = questions.map(
        ({ question }, index) => `"${question}"="${answers[index]?.join(", ") || "Unanswered"}"`,
      )
      // The output is prose for the model, and `metadata` keeps the answers as lists, where a
      // label that contains a comma stays whole.
      return {
        title: `Asked ${questions.length} question${questions.length > 1 ? "s" : ""}`,
        output: `User has answered your questions: ${pairs.join(", ")}. You can now continue with the user's answers in mind.`,
        metadata: { answers },
      }
    })

    return { description, parameters: Parameters, execute }
  }),
)
