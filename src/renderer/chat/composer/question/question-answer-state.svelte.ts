/** The form in which the agent's questions are answered: which question shows, and what was picked or typed for each. */
import { untrack } from "svelte"
import type { Question, QuestionRequest } from "../../../../bridge/records/chat.ts"
import { type Answer, isGiven, questionDrafts } from "../../../chat-state/question-drafts.svelte.ts"

type SendAnswers = (requestID: string, answers: string[][]) => unknown

/**
 * Stands in for a question that has no draft yet. The one object is shared, so its array must not
 * be changed in place; the code below builds new arrays instead.
 */
const NO_ANSWER: Answer = { picked: [], typed: "" }

function answerTexts({ multiple }: Question, { picked, typed }: Answer) {
  const text = typed.trim()
  if (!text) return [...picked]
  // With "A" picked and " b " typed, a multiple question gives ["A", "b"] and a single one ["b"].
  // Blank text counts as nothing typed, so the picks stand alone.
  return multiple ? [...picked, text] : [text]
}

export class QuestionAnswerState {
  readonly #send: SendAnswers
  #requests = $state.raw<readonly QuestionRequest[]>([])
  #busyIDs = $state.raw<readonly string[]>([])
  #activeID = $state("")
  #index = $state(0)
  /** The active request has taken the place of another one, after which the user may be typing on. */
  followsAnother = $state(false)

  constructor(answerQuestion: SendAnswers) {
    this.#send = answerQuestion
  }

  get activeRequestID() {
    return this.#activeID
  }
  get activeQuestionIndex() {
    return this.#index
  }
  get activeRequest() {
    return this.#find(this.#activeID)
  }
  get activeQuestion() {
    return this.activeRequest?.questions[this.#index]
  }
  /** The user has turned to the active request, and picked, typed or asked to type an answer. */
  get begun() {
    return questionDrafts.of(this.#activeID) !== undefined
  }
  get custom() {
    return this.#answer(this.#activeID, this.#index).typed
  }
  get canSubmit() {
    if (!this.activeRequest) return false
    // A request without a question at this index, such as one with an empty list, has nothing to
    // answer and may be sent as it is.
    return !this.activeQuestion || isGiven(this.#answer(this.#activeID, this.#index))
  }
  get actionLabel() {
    return this.#firstUnanswered(this.#activeID) < 0 ? "Продолжить" : "Далее"
  }

  busy = (requestID: string) => this.#busyIDs.includes(requestID)

  selected = (requestID: string, index: number, label: string) => this.#answer(requestID, index).picked.includes(label)

  /** Takes the chat's pending requests. An effect that calls this depends on its arguments alone. */
  sync = (requests: readonly QuestionRequest[], busyIDs: readonly string[]) =>
    untrack(() => {
      // Must come before `activeRequest` is read, because that getter searches this list.
      this.#requests = requests
      this.#busyIDs = busyIDs
      const active = this.activeRequest
      if (!active) {
        // An empty ID means that nothing was active before, so a first request follows no other.
        // While the active request stays in the list, the flag keeps its value.
        this.followsAnother = this.#activeID !== ""
        this.#activeID = requests[0]?.id ?? ""
      }
      const unanswered = this.#firstUnanswered(this.#activeID)
      // A request that is still pending keeps the question the user is on. A newly active one
      // opens at its first unanswered question or, when there is none, at the index the drafts
      // remember.
      const index = active ? this.#index : unanswered < 0 ? questionDrafts.lastIndex(this.#activeID) : unanswered
      // With 3 questions an index of 5 becomes 2; with none the upper bound is -1, and the outer
      // `max` gives 0.
      this.#index = Math.max(0, Math.min(index, (this.activeRequest?.questions.length ?? 0) - 1))
    })

  select = (requestID: string, index = this.#firstUnanswered(requestID)) => {
    // Also catches an index of -1, which comes from `prev` on the first question and from the
    // default when nothing is unanswered. The position then stays as it was.
    if (!this.#find(requestID)?.questions[index]) return
    this.#activeID = requestID
    this.#index = index
  }

  toggle = (requestID: string, index: number, label: string) => {
    const question = this.#find(requestID)?.questions[index]
    if (!question || this.busy(requestID)) return
    // `#store` writes to the active request and index, so the question has to be selected before
    // its answer is stored.
    this.select(requestID, index)
    const { picked, typed } = this.#answer(requestID, index)
    if (picked.includes(label)) this.#store({ picked: picked.filter((other) => other !== label), typed })
    else if (question.multiple) this.#store({ picked: [...picked, label], typed })
    else this.#store({ picked: [label], typed: "" })
  }

  setCustom = (typed: string) => {
    const question = this.activeQuestion
    if (!question || question.custom === false || this.busy(this.#activeID)) return
    // A single question holds either a pick or a text. Typing spaces alone does not yet drop the
    // pick.
    const replacesPick = !question.multiple && typed.trim() !== ""
    this.#store({ picked: replacesPick ? [] : this.#answer(this.#activeID, this.#index).picked, typed })
  }

  /**
   * Stores the answer unchanged: the point is that a draft then exists, which is what `begun`
   * looks for.
   */
  begin = () => this.#store(this.#answer(this.#activeID, this.#index))

  /** Moves to the first unanswered question, or sends the answers when there is none. */
  submit = async () => {
    const request = this.activeRequest
    if (!request || this.busy(request.id)) return
    // The search starts from the first question, so this can also lead back to one that was
    // skipped earlier.
    if (this.#firstUnanswered(request.id) >= 0) return this.select(request.id)
    const answers = request.questions.map((question, index) => answerTexts(question, this.#answer(request.id, index)))
    await this.#send(request.id, answers)
  }

  prev = () => {
    if (!this.busy(this.#activeID)) this.select(this.#activeID, this.#index - 1)
  }

  #find(requestID: string) {
    return this.#requests.find(({ id }) => id === requestID)
  }

  #answer(requestID: string, index: number) {
    return questionDrafts.of(requestID)?.[index] ?? NO_ANSWER
  }

  #firstUnanswered(requestID: string) {
    // Gives -1 both when all questions are answered and when the request is unknown. `submit`
    // therefore makes sure of the request first.
    return this.#find(requestID)?.questions.findIndex((_, index) => !isGiven(this.#answer(requestID, index))) ?? -1
  }

  #store(answer: Answer) {
    if (this.activeRequest) questionDrafts.keep(this.activeRequest, this.#index, answer)
  }
}
