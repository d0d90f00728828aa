/** Pairs the questions of a completed "question" call with the answers that the user chose. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { asObject } from "../../../render/json.ts"
import { parseCall, stringOf } from "../activity/parsed-call.ts"

/**
 * `header` is "" when the call gave none, and `answers` is empty when nothing was chosen.
 */
export interface AnsweredQuestion {
  question: string
  header: string
  answers: string[]
}

export function answeredQuestions(tool: ToolBlock): AnsweredQuestion[] {
  const { input, metadata } = parseCall(tool)
  const questions = input?.questions
  const chosen = metadata?.answers
  // Position is the only link between a question and its answers, so two questions with one list
  // of answers yield nothing rather than a wrong pair.
  if (!Array.isArray(questions) || !Array.isArray(chosen) || questions.length !== chosen.length) return []
  return questions.flatMap((entry, index) => {
    const { question, header } = asObject(entry) ?? {}
    const answers: unknown = chosen[index]
    // A malformed pair is dropped alone; the others keep their own index.
    if (typeof question !== "string" || !Array.isArray(answers)) return []
    return answers.every((answer) => typeof answer === "string")
      ? { question, header: stringOf(header) ?? "", answers }
      : []
  })
}
