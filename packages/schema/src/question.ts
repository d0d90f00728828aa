// Multiple-choice questions of the second-generation engine. They have the shape of v1/question.ts under names and
// events of their own.
import { Schema } from "effect"
import { optional, prefixed } from "./base.ts"
import { define, inventory } from "./event.ts"
import * as Identifier from "./identifier.ts"
import { SessionID } from "./session-id.ts"
import * as V1 from "./v1/question.ts"

export const ID = Object.assign(prefixed("que").pipe(Schema.brand("QuestionV2.ID")), {
  create: (id?: string) => ID.make(id || `que_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const Option = Schema.Struct(V1.Option.fields).annotate({ identifier: "QuestionV2.Option" })
export type Option = typeof Option.Type

/** A question as the model writes it: it can't take the user's own words away. */
export const Prompt = Schema.Struct({
  ...V1.Prompt.fields,
  options: Schema.Array(Option).annotate({ description: "Available choices" }),
}).annotate({ identifier: "QuestionV2.Prompt" })
export type Prompt = typeof Prompt.Type

export const Info = Schema.Struct({ ...Prompt.fields, custom: V1.Info.fields.custom }).annotate({
  identifier: "QuestionV2.Info",
})
export type Info = typeof Info.Type

/** The tool call that asks. */
export const Tool = Schema.Struct(V1.Tool.fields).annotate({ identifier: "QuestionV2.Tool" })
export type Tool = typeof Tool.Type

export const Request = Schema.Struct({
  id: ID,
  sessionID: SessionID,
  questions: Schema.Array(Info).annotate({ description: "Questions to ask" }),
  tool: optional(Tool),
}).annotate({ identifier: "QuestionV2.Request" })
export type Request = typeof Request.Type

/** The labels chosen for one question, or what the user typed. */
export const Answer = Schema.Array(Schema.String).annotate({ identifier: "QuestionV2.Answer" })
export type Answer = typeof Answer.Type

export const Reply = Schema.Struct({
  answers: Schema.Array(Answer).annotate({
    description: "User answers in order of questions (each answer is an array of selected labels)",
  }),
}).annotate({ identifier: "QuestionV2.Reply" })
export type Reply = typeof Reply.Type

const settled = { sessionID: SessionID, requestID: ID }

const Asked = define({ type: "question.v2.asked", schema: Request.fields })
const Replied = define({ type: "question.v2.replied", schema: { ...settled, answers: Schema.Array(Answer) } })
const Rejected = define({ type: "question.v2.rejected", schema: settled })
export const Event = { Asked, Replied, Rejected, Definitions: inventory(Asked, Replied, Rejected) }
