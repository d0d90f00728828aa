// What the user has picked or typed for the agent's questions and not sent yet. It belongs to the request, whichever view
// shows that, and lasts as long.
import type { QuestionRequest } from "../../bridge/records/chat.ts"

export interface Answer {
  /** Option labels in the order they were picked. */
  picked: readonly string[]
  typed: string
}

interface Draft {
  sessionID: string
  /** By question index. */
  answers: Readonly<Record<number, Answer>>
  /** The question that the user was last at. */
  index: number
}

type RequestRef = Pick<QuestionRequest, "id" | "sessionID">

export const isGiven = ({ picked, typed }: Answer) => picked.length > 0 || typed.trim() !== ""

class QuestionDrafts {
  #drafts = $state.raw<ReadonlyMap<string, Draft>>(new Map())

  get holdAnswers() {
    return [...this.#drafts.values()].some(({ answers }) => Object.values(answers).some(isGiven))
  }

  of(requestID: string) {
    return this.#drafts.get(requestID)?.answers
  }

  lastIndex(requestID: string) {
    return this.#drafts.get(requestID)?.index ?? 0
  }

  keep({ id, sessionID }: RequestRef, index: number, answer: Answer) {
    const answers = { ...this.of(id), [index]: answer }
    this.#drafts = new Map(this.#drafts).set(id, { sessionID, answers, index })
  }

  /** For requests that nobody waits for any more. */
  forget = (isOver: (request: RequestRef) => boolean) => {
    const left = [...this.#drafts].filter(([id, { sessionID }]) => !isOver({ id, sessionID }))
    if (left.length < this.#drafts.size) this.#drafts = new Map(left)
  }
}

export const questionDrafts = new QuestionDrafts()
