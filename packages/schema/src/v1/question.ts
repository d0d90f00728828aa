// Multiple-choice questions that the agent of the first-generation engine puts to the user. The descriptions tell the
// model, through the question tool, how to fill the fields; nothing enforces them.
import { Schema } from "effect"
import { optional, prefixed } from "../base.ts"
import { define, inventory } from "../event.ts"
import * as Identifier from "../identifier.ts"
import { SessionID } from "../session-id.ts"

export const ID = Object.assign(prefixed("que").pipe(Schema.brand("QuestionID")), {
  ascending: (id?: string) => ID.make(id || `que_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const Option = Schema.Struct({
  label: Schema.String.annotate({ description: "Display text (1-5 words, concise)" }),
  description: Schema.String.annotate({ description: "Explanation of choice" }),
}).annotate({ identifier: "QuestionOption" })
export type Option = typeof Option.Type

/** A question as the model writes it: it can't take the user's own words away. */
export const Prompt = Schema.Struct({
  question: Schema.String.annotate({ description: "Complete question" }),
  header: Schema.String.annotate({ description: "Very short label (max 30 chars)" }),
  options: Schema.Array(Option).annotate({ description: "Available choices" }),
  multiple: optional(Schema.Boolean.annotate({ description: "Allow selecting multiple choices" })),
}).annotate({ identifier: "QuestionPrompt" })
export type Prompt = typeof Prompt.Type

export const Info = Schema.Struct({
  ...Prompt.fields,
  custom: optional(Schema.Boolean.annotate({ description: "Allow typing a custom answer (default: true)" })),
}).annotate({ identifier: "QuestionInfo" })
export type Info = typeof Info.Type

/** The tool call that asks. */
export const Tool = Schema.Struct({ messageID: Schema.String, callID: Schema.String }).annotate({
  identifier: "QuestionTool",
})
export type Tool = typeof Tool.Type

export const Request = Schema.Struct({
  id: ID,
  sessionID: SessionID,
  questions: Schema.Array(Info).annotate({ description: "Questions to ask" }),
  tool: optional(Tool),
}).annotate({ identifier: "QuestionRequest" })
export type Request = typeof Request.Type

/** The labels chosen for one question, or what the user typed. */
export const Answer = Schema.Array(Schema.String).annotate({ identifier: "QuestionAnswer" })
export type Answer = typeof Answer.Type

export const Reply = Schema.Struct({
  answers: Schema.Array(Answer).annotate({
    description: "User answers in order of questions (each answer is an array of selected labels)",
  }),
}).annotate({ identifier: "QuestionReply" })
export type Reply = typeof Reply.Type

export const Replied = Schema.Struct({
  sessionID: SessionID,
  requestID: ID,
  answers: Schema.Array(Answer),
}).annotate({ identifier: "QuestionReplied" })

export const Rejected = Schema.Struct({ sessionID: SessionID, requestID: ID }).annotate({
  identifier: "QuestionRejected",
})

const AskedEvent = define({ type: "question.asked", schema: Request.fields })
const RepliedEvent = define({ type: "question.replied", schema: Replied.fields })
const RejectedEvent = define({ type: "question.rejected", schema: Rejected.fields })
export const Event = {
  Asked: AskedEvent,
  Replied: RepliedEvent,
  Rejected: RejectedEvent,
  Definitions: inventory(AskedEvent, RepliedEvent, RejectedEvent),
}
