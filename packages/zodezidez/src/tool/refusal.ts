// The user's "no" to a permission or a question. It ends the work of the agent that asked, and of whoever gave that agent
// its task.
import * as Permission from "../permission/index.ts"
import * as Question from "../question/index.ts"

export const isRefusal = (error: unknown) =>
  error instanceof Permission.RejectedError || error instanceof Question.RejectedError

const refusals = [new Permission.RejectedError(), new Question.RejectedError()]

/** Stored calls and jobs keep only the text of an error. */
export const refusalOf = (text: string | undefined) => refusals.find(({ message }) => message === text)
