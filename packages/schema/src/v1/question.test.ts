/*
 * Checks that question requests and the events that settle them come back unchanged, with typed
 * words among the answers and an empty answer too.
 */
import { testRecords } from "../testing.ts"
import * as Question from "./question.ts"

const prompt = { question: "Which?", header: "h", options: [{ label: "A", description: "a" }] }
/**
 * A rejection carries just these two fields; a reply adds the answers.
 */
const answered = { sessionID: "ses_1", requestID: "que_1" }

testRecords([
  [
    "a question request",
    Question.Request,
    { id: "que_1", sessionID: "ses_1", questions: [prompt] },
    { questions: [{ ...prompt, multiple: true, custom: false }], tool: { messageID: "msg_1", callID: "c" } },
  ],
  ["the answers", Question.Event.Replied.data, { ...answered, answers: [["A", "own words"], []] }],
  ["a dismissed question", Question.Event.Rejected.data, answered],
])
