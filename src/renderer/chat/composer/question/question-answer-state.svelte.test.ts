/*
 * Drives the question form the way the page does: `sync` hands it the open requests, clicks and
 * typing fill in answers, and `submit` passes them to a mocked `send`. The tests pin how clicked
 * and typed answers replace each other, when submitting only moves on, and what survives when a
 * request leaves and returns. Drafts live in the shared `questionDrafts`, outside the form.
 */
import { beforeEach, expect, test, vi } from "vitest"
import type { Question } from "../../../../bridge/records/chat.ts"
import { questionDrafts } from "../../../chat-state/question-drafts.svelte.ts"
import { questionRequest } from "../../../testing/records.ts"
import { QuestionAnswerState } from "./question-answer-state.svelte.ts"

const question = (fields: Partial<Question> = {}): Question => ({ question: "?", header: "", options: [], ...fields })
const request = (id: string, ...questions: Question[]) => questionRequest(id, "ses", questions)

// The tests reuse the id "q", so a draft left by one would otherwise show up in the next.
beforeEach(() => questionDrafts.forget(() => true))

function start(...questions: Question[]) {
  const send = vi.fn()
  const form = new QuestionAnswerState(send)
  form.sync([request("q", ...questions)], [])
  return { form, send }
}

// A capital letter is a click on that option; anything else is typed.
test.each([
  [{}, ["A", " своё "], ["своё"]],
  [{}, ["своё", "A"], ["A"]],
  [{}, ["A", "B", "  "], ["B"]],
  [{ multiple: true }, ["B", "C", "A", "C", "своё"], ["B", "A", "своё"]],
  [{ custom: false }, ["A", "своё"], ["A"]],
])("%j after %j answers %j", async (fields, steps, expected) => {
  const { form, send } = start(question(fields))
  for (const step of steps) {
    if (/^[A-Z]$/.test(step)) form.toggle("q", 0, step)
    else form.setCustom(step)
  }
  await form.submit()
  // One call, with one list of answers for each question of the request.
  expect(send.mock.calls).toEqual([["q", [expected]]])
})

test("submit walks to the unanswered question, and a request that is being sent takes nothing", async () => {
  const { form, send } = start(question(), question())
  form.setCustom("раз")
  expect(form.actionLabel).toBe("Далее")
  await form.submit()
  // The second question has no answer yet, so submitting moved there and sent nothing.
  expect([form.activeQuestionIndex, form.canSubmit, send.mock.calls]).toEqual([1, false, []])
  form.setCustom("два")
  expect(form.actionLabel).toBe("Продолжить")

  // The second list names the requests being sent. From here on clicks, typing and submitting must
  // leave "q" as it is.
  form.sync([form.activeRequest!], ["q"])
  form.toggle("q", 1, "A")
  form.setCustom("три")
  form.prev()
  await form.submit()
  expect([form.custom, send.mock.calls]).toEqual(["два", []])
})

test("drafts outlast their request's place on the screen", () => {
  const { form } = start()
  const [first, second] = [request("q", question()), request("r", question(), question())]
  form.sync([first, second], [])
  form.toggle("r", 0, "A")
  form.select("q")
  form.setCustom("раз")

  form.sync([second], [])
  // The click on "A" had already moved "r" on to its second question, and that place was kept
  // while "q" was in front.
  expect([form.activeRequestID, form.activeQuestionIndex, form.selected("r", 0, "A")]).toEqual(["r", 1, true])
  form.sync([request("r", question())], [])
  // The request now has a single question, so the remembered index 1 would point past its end.
  expect(form.activeQuestionIndex).toBe(0)
  form.sync([first], [])
  expect([form.activeRequestID, form.custom]).toEqual(["q", "раз"])

  form.sync([second], [])
  form.toggle("r", 1, "B")
  form.sync([], [])
  form.sync([second], [])
  expect(form.activeQuestionIndex).toBe(1)
})
