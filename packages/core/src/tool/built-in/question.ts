// The tool with which the model asks the user, and waits for the answers.
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Permission from "../../permission.ts"
import * as Question from "../../question.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"

const description = `Ask the user questions while you work. Use this tool to gather preferences or requirements, clarify ambiguous instructions, get decisions on implementation choices, and offer choices of direction.

Usage notes:
- While custom answers are on (the default), an option to type an answer is added automatically: do not add an "Other" or catch-all option
- Answers come back as arrays of labels; set \`multiple\` to true to allow several
- Put an option that you recommend first, and end its label with "(Recommended)"`

const make = Effect.gen(function* () {
  const { ask } = yield* Question.Service
  const approval = yield* Approval.make

  return Tool.make({
    description,
    input: Schema.Struct({ questions: Schema.Array(Question.Prompt).annotate({ description: "Questions to ask" }) }),
    output: Schema.Struct({ answers: Schema.Array(Question.Answer) }),
    // Answers belong to questions by their position. A missing entry and an empty list both read
    // as "Unanswered": for "One?" and "Two?" with the answers [["A", "B"], []] the text has
    // "One?"="A, B", "Two?"="Unanswered".
    toModelOutput: ({ input, output: { answers } }) => {
      const pairs = input.questions.map(
        ({ question }, index) => `"${question}"="${answers[index]?.length ? answers[index].join(", ") : "Unanswered"}"`,
      )
      return Tool.text(
        `User has answered your questions: ${pairs.join(", ")}. You can now continue with the user's answers in mind.`,
      )
    },
    reportsWrites: true,
    execute: Effect.fnUntraced(function* ({ questions }, context) {
      // Checked before the permission, so that an empty list never leads to a request.
      if (questions.length === 0) return yield* new Tool.Failure({ message: "Ask at least one question" })
      // The IDs of the message and the call go along with the request, which ties a waiting
      // question to the tool call that it came from.
      const { sessionID, assistantMessageID: messageID, toolCallID: callID } = context
      // Only the permission is wrapped in a failure that the model can read. The asking below
      // stays outside this pipe: its rejection becomes a defect, and must not turn into an
      // ordinary error text after which the model would carry on.
      yield* approval
        .ask(context, { action: "question", resources: ["*"] })
        .pipe(Tool.orFail("Permission denied: question"))
      // A dismissal ends the turn, as a declined permission does.
      return { answers: yield* Effect.orDie(ask({ sessionID, questions, tool: { messageID, callID } })) }
    }),
  })
})

export const node = makeLocationNode({
  name: "tool/question",
  layer: Tools.registered("question", make),
  deps: [Tools.node, Permission.node, Question.node],
})
