// The user's "no" to a permission or a question. It ends the work of the agent that asked, and of whoever gave that agent
// its task.
import * as Permission from "../permission/index.ts"
import * as Question from "../question/index.ts"

export const isRefusal = (error: unknown): error is Permission.RejectedError | Question.RejectedError =>
  error instanceof Permission.RejectedError || error instanceof Question.RejectedError

/** Why a call was not allowed, as its stored state tells it: by the user, who may have said what to do instead, or by a rule. */
const marks = [
  ["permission", Permission.RejectedError],
  ["question", Question.RejectedError],
  ["correction", Permission.CorrectedError],
  ["rule", Permission.DeniedError],
] as const

/** What the metadata of a failed call says of its error. */
export const refusalMark = (error: unknown) => {
  const mark = marks.find(([, type]) => error instanceof type)
  return mark && { refusal: mark[0] }
}

/** The "no" that a failed call has stored. */
export const storedRefusal = (metadata: Readonly<Record<string, unknown>> | undefined) => {
  if (metadata?.refusal === "permission") return new Permission.RejectedError()
  return metadata?.refusal === "question" ? new Question.RejectedError() : undefined
}
