// Sending, steering and stopping when things go wrong, and what a run leaves behind.
import { afterEach, describe, expect, test, vi } from "vitest"
import { answered } from "../../testing/app.ts"
import { openChatSession } from "../../testing/chat-session.ts"
import {
  assistantMessage,
  failWith,
  permissionRequest,
  questionRequest,
  toolBlock,
  userMessage,
  workspace,
} from "../../testing/desktop.ts"

/**
 * What an opened session hands to a test, named so that the `end` functions in the table of
 * endings can destructure it with types.
 */
type Session = Awaited<ReturnType<typeof openChatSession>>

// Runs after a failed test too, so the fake timers of the last browser test cannot leak into one
// that waits in real time.
afterEach(() => vi.useRealTimers())

/**
 * A function, so that each test gets message objects of its own. One finished turn makes two
 * messages: the next prompt is at index 2.
 */
const turn = () => [userMessage("u1", "Вопрос"), assistantMessage("a1", "Ответ")]

describe("a typed prompt is not lost", () => {
  // The host never had this prompt, so neither the reload after a reconnect nor the history of the
  // next turn contains it. The page has to carry it through both, at its old place.
  test("when its send fails: it stays in place through a reconnect and the next turn", async () => {
    const { desktop, chat, agent, errors, submit, texts } = await openChatSession(turn())
    desktop.script({ sendPrompt: failWith("Нет связи") })
    expect(await submit("Потерянный")).toBe(false)
    expect([errors, chat.running, chat.canRevert]).toEqual([["Нет связи"], false, true])
    // Only the failed prompt carries the flag. On the others it is absent, not false.
    expect(chat.messages.map(({ unsent }) => unsent)).toEqual([undefined, undefined, true])

    // Takes the failure back, or the next prompt would fail in the same way.
    desktop.script(desktop.standard)
    desktop.push({ type: "event-stream-connected", workspace })
    await answered()
    // The transcript now ends with a user message, as an interrupted turn does, but one that was
    // not sent leaves the agent nothing to resume.
    expect(chat.canResumeTask).toBe(false)
    await submit("Следующий")
    agent.say("Готово")
    agent.finish()
    await answered()
    expect(texts()).toEqual(["Вопрос", "Ответ", "Потерянный", "Следующий", "Готово"])
  })

  // The title uses only the first column. Either way the text returns to the draft, which goes
  // along to the other chat; only a real failure is told, while "Aborted" is what the user asked
  // for.
  test.each([
    ["fails", "Нет связи", ["Нет связи"]],
    ["is stopped", "Aborted", []],
  ])("when its send %s after the user has left the chat", async (_how, message, told) => {
    const { desktop, chat, errors, submit, open } = await openChatSession()
    // Typed `never` because it is only ever rejected. It keeps the send open until the user is in
    // the other chat.
    const send = Promise.withResolvers<never>()
    desktop.script({ sendPrompt: () => send.promise })
    const submitted = submit("Важное")
    await open("b")
    send.reject(new Error(message))
    await submitted
    expect([chat.prompt, errors]).toEqual(["Важное", told])
  })

  // While the chat is open, the failed prompt stands in the transcript and the draft is empty.
  // Leaving moves the text into the draft, so it is there on the way back.
  test.each(["another chat", "a new chat"])("when its send has failed and the user goes to %s", async (where) => {
    const { desktop, chat, submit, open } = await openChatSession(turn())
    desktop.script({ sendPrompt: failWith("Нет связи") })
    await submit("Важное")
    expect(chat.prompt).toBe("")
    if (where === "another chat") await open("b")
    else chat.reset()
    await open("a")
    expect(chat.prompt).toBe("Важное")
  })

  // The first prompt is still being sent, so the second is queued under the empty session id. The
  // reset would strand it; instead its text is added to the draft after a blank line.
  test("when a new chat is started: the draft stays, and a queue without a session joins it", async () => {
    const { desktop, chat, submit } = await openChatSession()
    chat.reset()
    desktop.script({ sendPrompt: () => new Promise<never>(() => {}) })
    // Not awaited, since this send never ends.
    void submit("Первый")
    await submit("Второй")
    chat.prompt = "Черновик"
    chat.reset()
    expect([chat.prompt, chat.queuedMessages]).toEqual(["Черновик\n\nВторой", []])
  })

  test("when a queued prompt is taken back for editing", async () => {
    const { chat, submit } = await openChatSession()
    await submit("Начни")
    await submit("Потом")
    chat.prompt = "Черновик"
    chat.editQueuedMessage(chat.queuedMessages[0]!.id)
    expect([chat.prompt, chat.queuedMessages]).toEqual(["Черновик\n\nПотом", []])
  })

  // Follows one prompt through three states: waiting, being sent without success, and being sent
  // while the user tries to get rid of it.
  test("when the user takes back, deletes or leaves a queued prompt that is being sent", async () => {
    const { desktop, chat, submit, texts } = await openChatSession()
    chat.reset()
    // The first send has to fail: that leaves the chat without a session and "Потом" in the queue
    // that belongs to this view.
    const first = Promise.withResolvers<never>()
    desktop.script({ sendPrompt: () => first.promise })
    const submitted = submit("Начни")
    await submit("Потом")
    first.reject(new Error("Нет связи"))
    await submitted

    const { id } = chat.queuedMessages[0]!
    desktop.script({ sendPrompt: failWith("Нет связи") })
    // A failed steer takes its message out of the transcript again, and the prompt stays queued
    // under the same id.
    await chat.steerQueuedMessage(id)
    expect([texts(), chat.queuedMessages]).toMatchObject([["Начни"], [{ id }]])

    const second = Promise.withResolvers<never>()
    desktop.script({ sendPrompt: () => second.promise })
    // Not awaited: from here until the rejection the id is among those being sent.
    const steered = chat.steerQueuedMessage(id)
    expect([texts(), chat.editQueuedMessage(id)]).toEqual([["Начни", "Потом"], false])
    // Without effect for now, because the prompt may have arrived already.
    chat.removeQueuedMessage(id)
    // Gives the failed "Начни" back to the draft, but leaves the queued prompt alone, for it is
    // still being sent.
    chat.reset()
    expect([chat.prompt, chat.queuedMessages]).toMatchObject(["Начни", [{ id }]])
    second.reject(new Error("Нет связи"))
    await steered
    // The same call works now, since the end of the send, even a failed one, releases the id.
    chat.removeQueuedMessage(id)
    expect(chat.queuedMessages).toEqual([])
  })

  // The extra text belongs to the one attempt. If it came back with the draft, the next steer
  // would add it a second time.
  test("when the stop of a steer is refused: the draft comes back without the extra text", async () => {
    const { desktop, chat, errors, submit } = await openChatSession()
    await submit("Начни")
    desktop.script({ abortPrompt: () => false })
    chat.prompt = "Иначе"
    const steered = chat.steer("контекст")
    // Checked before the steer is awaited: the draft is emptied at once, not when the stop is
    // answered.
    expect(chat.prompt).toBe("")
    expect(await steered).toBe(false)
    expect([chat.prompt, chat.running, errors]).toEqual(["Иначе", true, ["Сервер не подтвердил отмену запроса"]])
  })

  // The stop of the run is accepted but its end has not come, so the steered prompt is still
  // waiting when each of these things happens. It must be kept, ahead of what was queued before.
  test.each(["another chat", "a new chat", "a lost instance", "a stop"])("when a steer meets %s", async (what) => {
    const { desktop, chat, agent, submit, sent, open } = await openChatSession()
    desktop.script({ abortPrompt: () => true })
    await submit("Начни")
    await submit("В очереди")
    chat.prompt = "Срочно"
    await chat.steer()
    if (what === "another chat") await open("b")
    else if (what === "a new chat") chat.reset()
    else if (what === "a stop") expect(await chat.stopRun()).toBe(true)
    else desktop.push({ type: "instance-disposed", workspace })
    // After an explicit stop, even the end of the run sends nothing. In the other cases the user
    // comes back to the chat and finds the queue as it was.
    if (what === "a stop") {
      agent.finish()
      await answered()
      expect(sent()).toEqual(["Начни"])
    } else await open("a")
    expect(chat.queuedMessages.map(({ prompt }) => prompt)).toEqual(["Срочно", "В очереди"])
  })

  // Prompts typed during a revert are held back. If it succeeds, the first is sent and the second
  // goes before the older queue; if it fails, both return to the draft in the order they were
  // typed.
  test.each([
    ["succeeds", { sent: ["Начни", "Новый"], queued: ["Ещё", "Старый"], draft: "" }],
    ["fails", { sent: ["Начни"], queued: ["Старый"], draft: "Новый\n\nЕщё" }],
  ])("when it is sent during a revert that %s", async (how, expected) => {
    const { desktop, chat, agent, submit, sent } = await openChatSession()
    await submit("Начни")
    await submit("Старый")
    agent.say("Готово")
    // Ends with a failure, so that "Старый" stays queued instead of being sent at once.
    agent.finish({ message: "Сбой" })
    await answered()
    if (how === "fails") desktop.script({ revertChatMessage: failWith("Занято") })
    const release = desktop.hold("revertChatMessage")
    const reverted = chat.revertLastTurn(chat.messages[0]!.id)
    // Both are accepted and leave the draft empty, though nothing has reached the host yet.
    expect([await submit("Новый"), await submit("Ещё"), chat.prompt, sent()]).toEqual([true, true, "", ["Начни"]])
    release()
    await reverted
    await answered()
    const queued = chat.queuedMessages.map(({ prompt }) => prompt)
    expect({ sent: sent(), queued, draft: chat.prompt }).toEqual(expected)
  })

  test("when it was queued before the new chat had a session", async () => {
    const { desktop, chat, submit, sent } = await openChatSession()
    chat.reset()
    // Submitted together, so the second is queued while the chat has no id. It has to move to the
    // queue of the session that the first send creates.
    await Promise.all([submit("Первый"), submit("Второй")])
    desktop.agent(chat.sessionID).finish()
    await answered()
    expect(sent()).toEqual(["Первый", "Второй"])
    // The queued prompt was made with the empty id and must go out with the real one, or it would
    // start another chat.
    expect(desktop.calls("sendPrompt")[1]?.[0].sessionID).toBe("ses_3")
  })
})

describe("a run ends", () => {
  test.each(["an idle chat", "a new chat"])("when its send in %s fails after a stop", async (where) => {
    const { desktop, chat, errors, submit } = await openChatSession()
    if (where === "a new chat") chat.reset()
    const send = Promise.withResolvers<never>()
    // A chat without an id has no status to ask for, so that call throws here; no such error may
    // reach the user.
    const getRunStatus = ({ sessionID }: { sessionID: string }) => (sessionID ? "idle" : failWith("Нет чата")())
    desktop.script({ sendPrompt: () => send.promise, abortPrompt: () => true, getRunStatus })
    const submitted = submit("Начни")
    // The second stop finds nothing left to stop and answers false, without another call to the
    // host.
    expect([await chat.stopRun(), await chat.stopRun()]).toEqual([true, false])
    send.reject(new Error("Нет связи"))
    await submitted
    expect([chat.running, errors, chat.messages]).toMatchObject([false, [], [{ source: "local" }]])
    const { clientRunID } = desktop.calls("sendPrompt")[0]![0]
    // The send is unanswered, so a new chat has no session id to name. The client run id tells the
    // host which run is meant.
    expect(desktop.calls("abortPrompt")).toMatchObject([[{ clientRunID }]])
  })

  test("when it was stopped before the agent heard of it, and can be resumed", async () => {
    const { desktop, chat, errors, submit, texts } = await openChatSession(turn())
    // Stands in for the sound of a finished run, which must not be played for one that was
    // stopped.
    const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue()
    desktop.script({
      sendPrompt({ messageID, prompt }) {
        // The host has recorded the prompt although no agent saw it, so the history ends with a
        // user message and the turn can be resumed.
        desktop.host.histories.a!.push(userMessage(messageID, prompt))
        return { sessionID: "a", isStopped: true }
      },
    })
    expect(await submit("Начни")).toBe(true)
    await answered()
    expect([chat.running, chat.canResumeTask, errors, texts()]).toEqual([false, true, [], ["Вопрос", "Ответ", "Начни"]])
    expect(play).not.toHaveBeenCalled()
  })

  // The run ends by itself while the abort is under way. A prompt sent now could be hit by that
  // late abort, so even the steered one waits for the answer.
  test("while its stop is not answered yet: nothing follows that the stop could hit", async () => {
    const { desktop, chat, agent, submit, sent } = await openChatSession()
    desktop.script({ abortPrompt: () => true })
    const release = desktop.hold("abortPrompt")
    await submit("Начни")
    await submit("В очереди")
    chat.prompt = "Срочно"
    const steered = chat.steer()
    await answered()
    agent.say("Готово")
    agent.finish()
    await answered()
    expect(sent()).toEqual(["Начни"])
    release()
    await steered
    await answered()
    expect(sent()).toEqual(["Начни", "Срочно"])

    // This run still ends with a normal answer, but the user has stopped it, so "В очереди" stays
    // where it is.
    await chat.stopRun()
    agent.say("Готово")
    agent.finish()
    await answered()
    expect([sent().length, chat.queuedMessages.length]).toEqual([2, 1])
  })

  // After the failed settlement the session counts as completed, and the router drops its message
  // events. The host still records " и три", which therefore appears only with the history.
  test("without a history: no step stays pending, late text is dropped, a late history is taken", async () => {
    const { chat, agent, submit, texts } = await openChatSession()
    await submit("Начни")
    agent.say("Раз")
    agent.nextStep()
    agent.say("Два")
    agent.push({ type: "session-settlement-failed" })
    agent.say(" и три")
    expect([chat.running, chat.messages.some(({ pending }) => pending), texts().at(-1)]).toEqual([false, false, "Два"])
    agent.finish()
    expect(texts()).toEqual(["Начни", "Раз", "Два и три"])
  })

  // Without the history nobody knows how the answer ended, so the end of the run alone does not
  // release the queue.
  test("without a history: the queue waits until the history shows a finished answer", async () => {
    const { agent, submit, sent } = await openChatSession()
    await submit("Начни")
    await submit("Дальше")
    agent.say("Готово")
    agent.push({ type: "session-settlement-failed" })
    await answered()
    expect(sent()).toEqual(["Начни"])
    agent.finish()
    await answered()
    expect(sent()).toEqual(["Начни", "Дальше"])
  })

  test.each([
    { by: "a stop", resumable: true, end: ({ agent }: Session) => agent.finish({ message: "Aborted", kind: "stop" }) },
    { by: "a failure", resumable: true, end: ({ agent }: Session) => agent.finish({ message: "Сбой" }) },
    {
      by: "the death of its server",
      resumable: true,
      // The host reports no run any more, and the page learns of it only by asking again after the
      // reconnect.
      end({ desktop }: Session) {
        desktop.host.statuses = {}
        desktop.push({ type: "event-stream-connected", workspace })
      },
    },
    {
      by: "a refused call",
      resumable: false,
      // The turn itself finishes normally, so there is nothing to resume, yet the refused call
      // still holds the queue back.
      end({ agent }: Session) {
        agent.part(toolBlock("t", "bash", { status: "error" }))
        agent.finish()
      },
    },
  ])("by $by in a later step: the queue waits for the user", async ({ resumable, end }) => {
    const session = await openChatSession(turn())
    const { chat, agent, submit, sent, open } = session
    await submit("Начни")
    await submit("Дальше")
    agent.say("Раз")
    agent.nextStep()
    agent.say("Два")
    end(session)
    await answered()
    expect([chat.running, chat.canResumeTask, sent()]).toEqual([false, resumable, ["Начни"]])
    // Opening the chat again rebuilds its state from the history, which must not set the queue
    // going either.
    await open("b")
    await open("a")
    expect([chat.canResumeTask, sent()]).toEqual([resumable, ["Начни"]])

    // Index 2 is "Начни", after the two messages of the earlier turn. The revert leaves a history
    // that ends with a finished answer, and still the queue waits for the user.
    expect(await chat.revertLastTurn(chat.messages[2]!.id)).toBe(true)
    await open("b")
    await open("a")
    expect([chat.messages.length, sent()]).toEqual([2, ["Начни"]])
  })

  // A late busy must not revive a finished turn. An error of the session is told while the run
  // goes on; one without a session id ends it.
  test("at once on an error that names no session, and stays ended on a late busy after an answer", async () => {
    const { desktop, chat, agent, errors, submit } = await openChatSession(turn())
    agent.push({ type: "session-status", status: "busy" })
    expect(chat.running).toBe(false)
    await submit("Начни")
    agent.push({ type: "error", message: "Отказ" })
    expect(chat.running).toBe(true)
    desktop.push({ type: "error", workspace, message: "Сбой" })
    expect([chat.running, errors]).toEqual([false, ["Отказ", "Сбой"]])
  })

  // The answer to the send comes last. It must not mark the chat as running again, nor put an
  // "admitted" copy over the message from the history.
  test("before its send is answered, and the chat neither runs again nor keeps an admitted prompt", async () => {
    const { desktop, chat, agent, submit } = await openChatSession()
    const release = desktop.hold("sendPrompt")
    const submitted = submit("Быстро")
    await answered()
    agent.finish()
    await answered()
    release()
    await submitted
    expect([chat.running, chat.messages[0]?.source]).toEqual([false, undefined])
  })

  // The end of the run goes unseen by this view, so opening the chat has to check whether its
  // queue may go on.
  test("while its chat is not open: the queue goes on when it is opened", async () => {
    const { agent, submit, open, sent } = await openChatSession()
    await submit("Начни")
    await submit("Дальше")
    await open("b")
    agent.finish()
    await open("a")
    expect(sent()).toEqual(["Начни", "Дальше"])
  })
})

test("an interrupted turn can be resumed, a finished one cannot", async () => {
  const { desktop, chat, agent, errors } = await openChatSession([userMessage("u1", "Вопрос")])
  desktop.script({ resumeSession: failWith("Сбой") })
  expect([await chat.resumeInterruptedTask(), chat.running, errors]).toEqual([false, false, ["Сбой"]])
  desktop.script(desktop.standard)
  expect([await chat.resumeInterruptedTask(), chat.running]).toEqual([true, true])
  agent.finish()
  await answered()
  expect(chat.canResumeTask).toBe(false)
})

// The title falls back from the text to the image and then to the first document. An image without
// a name gets the general word, and its block comes before the document's.
test.each([
  [[{ name: "", mime: "image/jpeg", dataUrl: "data:", size: 0 }], "Вложение", ["image", "document"]],
  [[], "план.csv", ["document"]],
])("a prompt without text is titled by what it carries", async (attachments, title, blocks) => {
  const { desktop, chat } = await openChatSession()
  chat.attachments = attachments
  chat.stagedDocuments = [{ name: "план.csv", path: "план.csv" }]
  await chat.submit()
  expect(desktop.calls("sendPrompt")).toMatchObject([[{ title, attachments }]])
  expect(chat.messages[0]?.blocks.map(({ type }) => type)).toEqual(blocks)
})

describe("waiting requests", () => {
  // The list is held back while an event resolves "old", so its answer may be out of date and must
  // not bring that question back. "foreign" belongs to a session that is not shown.
  test("a list that an event overtook is asked for again", async () => {
    const questions = [questionRequest("old", "b"), questionRequest("waiting", "b"), questionRequest("foreign", "x")]
    const { desktop, chat, open } = await openChatSession([], { questions })
    const release = desktop.hold("listPendingQuestions")
    await open("b")
    desktop.host.questions = questions.slice(1)
    desktop.agent("b").push({ type: "question-resolved", requestID: "old" })
    release()
    await answered()
    expect(chat.pendingQuestions).toMatchObject([{ id: "waiting" }])
  })

  test("a request goes when its tool call ends without an answer, while the run goes on", async () => {
    const request = permissionRequest("p", "a", { tool: { messageID: "m", callID: "call" } })
    const { desktop, chat, agent, submit } = await openChatSession([], { permissions: [request] })
    await submit("Проверь")
    await expect.poll(() => chat.pendingPermissions).toHaveLength(1)
    // No "permission-resolved" is pushed. The tool part with the same call id is the only hint
    // that the request is over.
    desktop.host.permissions = []
    agent.part(toolBlock("t", "execute", { callID: "call" }))
    await expect.poll(() => chat.pendingPermissions).toEqual([])
  })

  test("a reply is sent once; one that is not accepted leaves the request, one that was withdrawn goes", async () => {
    const { desktop, chat, errors } = await openChatSession([], { permissions: [permissionRequest("p", "a")] })
    const reply = () => chat.replyToPermission("p", { reply: "once" })
    desktop.script({ replyToPermission: () => false })
    // The second reply starts while the first is under way and must not reach the host.
    await Promise.all([reply(), reply()])
    expect(desktop.calls("replyToPermission")).toHaveLength(1)
    // The refused reply also clears the replying mark, so the user can answer again.
    expect([chat.pendingPermissions.length, chat.replyingPermissionIDs]).toEqual([1, []])

    desktop.script(desktop.standard)
    // The host no longer knows the request, so the reply fails. The error is shown, but the
    // request goes, as no answer could ever be accepted.
    desktop.host.permissions = []
    await reply()
    expect([chat.pendingPermissions, errors]).toEqual([[], ["Not found"]])
  })
})

describe("the in-app browser", () => {
  const browserTarget = { kind: "project" } as const
  const call = (id: string) => toolBlock(id, "open_browser", { browserTarget })

  test("opens for a call of this run when the run ends, not for an older one", async () => {
    const { desktop, chat, agent, submit } = await openChatSession([assistantMessage("a1", [call("old")])])
    desktop.script({
      openProjectBrowser: () => ({ status: "ready", url: "http://localhost:3000/", target: browserTarget }),
    })
    // The first round makes a new call and opens the browser. The second makes none, so it stays
    // closed, though the calls of earlier turns are still in the transcript; the address is kept
    // from the first round.
    for (const opens of [true, false]) {
      await submit("Покажи")
      if (opens) agent.part(call("new"))
      agent.nextStep()
      agent.finish()
      await answered()
      expect([chat.browserOpen, chat.browserUrl]).toEqual([opens, "http://localhost:3000/"])
      chat.closeBrowser()
    }
  })

  test("gets the bare target after three failures, and no address but a web one", async () => {
    const { desktop, chat } = await openChatSession()
    vi.useFakeTimers()
    desktop.script({ openProjectBrowser: failWith("Нет страницы") })
    void chat.openBrowser(call("t"))
    // Enough simulated time for the pauses between all three attempts.
    await vi.advanceTimersByTimeAsync(500)
    // Not a web address, so it is ignored and the empty one stays.
    chat.openBrowserUrl("file:///etc/passwd")
    expect([chat.browserOpen, chat.browserUrl, chat.browserTarget]).toEqual([true, "", browserTarget])
    expect(desktop.calls("openProjectBrowser")).toHaveLength(3)
  })
})
