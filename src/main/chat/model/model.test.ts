/*
 * Feeds hand-written server records through the mapping functions and compares what the page would
 * get. Messages go through `toServerMessage` and then `toChatMessages`; frames are turned into
 * JSON text first, so that `parseServerEvent` and `toRunEvent` run in the same order as on a
 * stream. `toStrictEqual` also fails on a key that is present but `undefined`, which is how many
 * cases check that absent fields are really left out. `toMatchObject` looks just at the fields a
 * row names. The cases share constants but change none of them.
 */
import { describe, expect, it } from "vitest"
import { relativeDayLabel } from "../../../bridge/activity-time.ts"
import { toChatBlock } from "./chat-block.ts"
import { toChatInfo } from "./chat-info.ts"
import { toChatMessages, toServerMessage } from "./chat-message.ts"
import { parseServerEvent, toRunEvent } from "./run-event.ts"
import { stagedDocumentInstructions } from "./staged-documents.ts"

describe("a chat's entry", () => {
  // Months count from 0, so this is 20 June 2026, 23:00 local time.
  const now = new Date(2026, 5, 20, 23, 0).getTime()
  // The moment is 23:30 on the earlier day, half an hour short of full days where no clock change
  // intervenes. `daysAgo(1)` is then 23.5 hours old and still has to read as yesterday, so the
  // label must follow the calendar and not blocks of 24 hours.
  const daysAgo = (days: number) => now - new Date(2026, 5, 20 - days, 23, 30).getTime()

  // The rows sit at the edges: exactly five minutes is still "now" and one millisecond more is
  // not, and a time in the future has no label. The hours 1, 11 and 22 take three different
  // Russian word forms.
  it.each([
    [-1, ""],
    [300_000, "сейчас"],
    [300_001, "5 мин"],
    [3_600_000, "1 час"],
    [11 * 3_600_000, "11 часов"],
    [22 * 3_600_000, "22 часа"],
    [daysAgo(1), "вчера"],
    [daysAgo(5), "5 дней"],
    [daysAgo(7), "неделя"],
    [daysAgo(29), "4 недели"],
    [daysAgo(59), "месяц"],
    [daysAgo(364), "12 месяцев"],
    [daysAgo(730), "2 года"],
  ])("%i ms old reads %j", (age, label) => expect(relativeDayLabel(now - age, now)).toBe(label))

  // The rows cover the fallbacks: a root of "/" gives way to the folder, whose closing backslash
  // must not empty the name, while a real root wins over a folder inside it. The update time given
  // as a string of seconds wins over the creation time and comes out in milliseconds.
  it.each([
    [{}, { title: "Без названия", project: "Проект", directory: "", activityAt: 0, time: "" }],
    [{ project: { worktree: "/" }, directory: "C:\\work\\app\\" }, { project: "app" }],
    [{ project: { worktree: "/a/repo" }, directory: "/a/repo/src" }, { project: "repo" }],
    [{ time: { created: 5, updated: "1700000000" } }, { activityAt: 1_700_000_000_000 }],
    [{ model: { id: "m", providerID: "p" } }, { model: { id: "m" } }],
  ])("of %j", (session, expected) => {
    const info = toChatInfo({ id: "s", ...session })
    expect(info).toMatchObject(expected)
    // `toMatchObject` does not object to extra keys, so keys that hold `undefined` need a check of
    // their own.
    expect(Object.values(info)).not.toContain(undefined)
  })
})

describe("a transcript", () => {
  // `toTheEnd` stays off here, so no message mapped this way gets the notice of an abandoned
  // answer.
  const map = (...messages: object[]) => toChatMessages(messages.map(toServerMessage))
  const text = (id: string, text: string, rest = {}) => ({ id, type: "text", text, ...rest })

  it("shows what was written, a continuation and documents, but no other hidden text", () => {
    const path = '.zodezidez/documents/12345678-1234-1234-1234-123456789abc-"план".PDF'
    // Of the two documents listed, the second alone is expected as a block, with an id that ends
    // in 1.
    const documents = stagedDocumentInstructions([
      { name: "", path: "other.pdf" },
      { name: "", path },
    ])
    // "p1" is hidden but yields the document, "p2" is hidden yet shown as a continuation, and "p5"
    // has a type without a block.
    const parts = [
      text("p1", documents, { synthetic: true }),
      text("p2", "дальше", { synthetic: true, metadata: { compaction_continue: true } }),
      text("p3", " a"),
      text("p4", "b\n"),
      { id: "p5", type: "step-start" },
      { id: "p6", type: "file", mime: "text/plain", url: "data:text/plain;base64,YQ==", filename: "a.log" },
    ]
    // The "system" message disappears, and "stop" on a user's message sets no `completed`.
    // `partID` is "p3" because the two parts before it are synthetic. The document comes after the
    // file, though its part was first.
    expect(
      map({ info: { id: "m", role: "user", finish: "stop" }, parts }, { info: { id: "x", role: "system" } }),
    ).toStrictEqual([
      {
        ...{ id: "m", partID: "p3", role: "user", text: "a\nb" },
        blocks: [
          text("p2", "дальше", { synthetic: true, compactionContinuation: true }),
          ...parts.slice(2, 4),
          parts[5],
          { id: "p1:document:1", type: "document", filename: '"план".PDF', path },
        ],
      },
    ])
  })

  // The blank error message still needs a notice, checked by its title. The 402 row searches for a
  // piece of JSON, which pins the block's type together with its text. An answer stopped by the
  // user gets no notice.
  it.each([
    [{ finish: "length" }, "Ответ оборван"],
    [{ error: { name: "StandstillError", data: { message: "" } } }, "Работа остановлена"],
    [{ error: { name: "APIError", data: { message: "No such model", statusCode: 404 } } }, "No such model"],
    [
      { error: { name: "APIError", data: { message: "Пополните", statusCode: 402 } } },
      '"billing","message":"Пополните"',
    ],
    [{ error: { name: "MessageAbortedError", data: { message: "Aborted" } } }, undefined],
    [{ finish: "stop" }, undefined],
  ])("says below an answer with %j: %s", (fields, said) => {
    const [message] = map({ info: { id: "m", role: "assistant", ...fields }, parts: [text("p", "Half")] })
    // With nothing to say, just the text block remains; otherwise the notice makes two.
    expect(message?.blocks).toHaveLength(said ? 2 : 1)
    expect(JSON.stringify(message?.blocks)).toContain(said ?? "Half")
  })

  it("says that an answer was left unfinished only while that is the newest message", () => {
    // `left` has a completion time but neither finish nor error, which is what marks it as
    // abandoned. `written` has no completion time, so it gets no notice even as the newest.
    const left = toServerMessage({ info: { id: "m", role: "assistant", time: { completed: 9 } }, parts: [] })
    const written = toServerMessage({ info: { id: "n", role: "assistant", time: {} }, parts: [] })
    const notices = (...messages: (typeof left)[]) =>
      toChatMessages(messages, { toTheEnd: true }).map(({ blocks }) => blocks.length)
    // Alone, `left` is the newest and has one block, the notice. Followed by another message it
    // has none, and neither has it when `toTheEnd` is off.
    expect([notices(left), notices(left, written), toChatMessages([left])[0]?.blocks]).toEqual([[1], [0, 0], []])
  })

  it("folds a compaction with its last summary", () => {
    const request = { info: { id: "r", role: "user" }, parts: [{ id: "p", type: "compaction", auto: false }] }
    const summary = (id: string, rest: object) => ({
      info: { id, role: "assistant", summary: true, parentID: "r", ...rest },
      parts: [text("t", id)],
    })
    const block = { id: "p", type: "compaction", auto: false, overflow: false }
    const folded = { id: "r", role: "assistant", text: "" }
    expect(map(request)).toStrictEqual([{ ...folded, blocks: [{ ...block, status: "running", summary: "" }] }])
    const failure = { finish: "error", error: { data: { message: "Too long" } } }
    const notice = { id: "b:notice", type: "notice", title: "Работа остановлена", text: "Too long" }
    // The failed "b" wins over the finished "a" because it comes later. The message keeps the
    // request's id "r", while the notice takes its id from the summary.
    expect(map(request, summary("a", { finish: "stop" }), summary("b", failure))).toStrictEqual([
      { ...folded, completed: true, failed: true, blocks: [{ ...block, status: "error", summary: "b" }, notice] },
    ])
    // Without its request the summary is not folded and keeps its own id.
    expect(map(summary("a", {}))).toMatchObject([{ id: "a", text: "a" }])
  })

  // The rows check an object printed as indented JSON, an error text standing in for the output,
  // 1500 ms rounded up to "2s", and a missing status read as pending. The last two show a web
  // address normalized and a `file:` address left out, which takes a negated matcher because
  // `toMatchObject` ignores extra keys.
  it.each([
    [
      "apply_patch",
      { status: "running", input: { a: "я" }, time: { start: 9 } },
      { title: "Apply patch", input: '{\n  "a": "я"\n}', startedAt: 9 },
    ],
    ["bash", { status: "error", error: "нет", time: { start: 1000, end: 2500 } }, { output: "нет", time: "2s" }],
    ["task", { metadata: { sessionId: "c" } }, { status: "pending", subtask: { sessionID: "c", background: false } }],
    [
      "x",
      { metadata: { browserTarget: { kind: "url", source: "agent", url: "HTTP://A:80" } } },
      { browserTarget: { url: "http://a/" } },
    ],
    [
      "x",
      { metadata: { browserTarget: { kind: "url", source: "agent", url: "file:///a" } } },
      expect.not.objectContaining({ browserTarget: expect.anything() }),
    ],
  ])("shows the tool %s in the state %j", (tool, state, expected) => {
    expect(toChatBlock({ id: "p", type: "tool", tool, state })).toMatchObject(expected)
  })
})

describe("a frame", () => {
  const workspace = { kind: "local", directory: "/p" } as const
  const sessionID = "s"
  const message = (info: object) => ({ sessionID, info: { id: "m", role: "assistant", ...info } })
  const role = { type: "message-role", sessionID, messageID: "m", role: "assistant" }
  // Blank patterns and an empty `always` list are valid and must come through unchanged.
  const asked = { id: "p", sessionID, permission: "read", patterns: ["", " "], always: [], metadata: {} }
  // The second label is blank, so `choosable` expects its description to move into the label.
  const options = [
    { label: "Да", description: "" },
    { label: " ", description: "Нет" },
  ]
  const question = { id: "q", sessionID, questions: [{ question: "", header: "", options }] }
  const choosable = [options[0], { label: "Нет", description: "" }]

  // `JSON.stringify` leaves out `undefined`, so the first row is a frame without `properties` and
  // fails in the parser, while the heartbeat parses and has no event. An empty branch name counts
  // but `null` does not. An empty `error` object is enough to mark a summary as failed, and a tool
  // reference without `callID` rejects the whole permission request.
  it.each([
    ["server.connected", undefined, undefined],
    ["server.heartbeat", {}, undefined],
    ["vcs.branch.updated", { branch: "" }, { type: "vcs-branch-updated", branch: "" }],
    ["vcs.branch.updated", { branch: null }, undefined],
    [
      "session.status",
      { sessionID, status: { type: "retry", attempt: 2 } },
      { type: "session-status", sessionID, status: "retry" },
    ],
    [
      "session.updated",
      { sessionID, info: { id: sessionID, revert: { messageID: "m" } } },
      { type: "session-overview-changed", sessionID, revertMessageID: "m" },
    ],
    ["message.updated", message({ finish: "stop" }), { ...role, completed: true }],
    ["message.updated", message({ finish: "error" }), role],
    [
      "message.updated",
      message({ summary: true, parentID: "r", error: {} }),
      { ...role, summary: true, parentID: "r", failed: true },
    ],
    // One failure comes as both.
    ["message.updated", message({ error: { data: { message: "Баланс", statusCode: 402 } } }), role],
    [
      "session.error",
      { sessionID, error: { data: { message: "Баланс", statusCode: 402 } } },
      { type: "error", sessionID, message: "Баланс", status: 402, kind: "billing" },
    ],
    [
      "session.error",
      { sessionID, error: { name: "MessageAbortedError", data: { message: "Aborted" } } },
      { type: "error", sessionID, message: "Aborted", kind: "stop" },
    ],
    ["session.error", { error: { error: 404 } }, { type: "error", message: "404" }],
    ["message.part.delta", { sessionID, field: "metadata", delta: "a" }, undefined],
    ["permission.asked", asked, { type: "permission-asked", sessionID, request: asked }],
    ["permission.asked", { ...asked, tool: { messageID: "m" } }, undefined],
    [
      "question.asked",
      question,
      {
        type: "question-asked",
        sessionID,
        request: { ...question, questions: [{ ...question.questions[0], options: choosable }] },
      },
    ],
    ["question.rejected", { sessionID, requestID: "q" }, { type: "question-resolved", sessionID, requestID: "q" }],
  ])("%s with %j", (type, properties, expected) => {
    const frame = parseServerEvent(JSON.stringify({ type, properties }))
    // The workspace is added to each expected event here, so the rows leave it out. Where a row
    // expects nothing, both sides are `undefined`.
    expect(frame && toRunEvent(frame, workspace)).toStrictEqual(expected && { ...expected, workspace })
  })
})
