/*
 * Runs the chat host against a scripted server and checks what reaches the page. A test sets the
 * server's routes, sends event frames with `deliver`, waits with `until` for the given number of
 * events of one kind, and compares `story`, the order in which things were told. Much of it
 * concerns the end of a run: an idle status is held back until the stored history shows a finished
 * answer or the host stops waiting. The rest covers the stream itself, refused sign-ins, the
 * agent's requests and system notifications. Routes can be replaced in the middle of a test, and
 * later requests get the new answer.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { describe, expect, it } from "vitest"
import { deltaFrame, frame, history, statusFrame } from "../../chat/testing/scripted-server.ts"
import { startChatHost } from "../../testing/chat.ts"

/**
 * The key both for setting the route's answer and for counting its requests with `asked`.
 */
const HISTORY = "GET /session/ses_1/message"
const sessionID = "ses_1"
const [busy, idle] = [statusFrame(sessionID, "busy"), statusFrame(sessionID, "idle")]
/**
 * Passing `data` replaces the default whole, so a caller that wants a message must give it again.
 */
const failure = (data: object = { message: "Сбой" }) => frame("session.error", { sessionID, error: { data } })
const answer = (info: object) =>
  frame("message.updated", { sessionID, info: { id: "msg_2", role: "assistant", ...info } })
const part = (id: string, text: string) =>
  frame("message.part.updated", { part: { id, sessionID, messageID: "msg_2", type: "reasoning", text } })
/**
 * A pattern that is no string, such as 1, makes a request that can't be shown.
 */
const permission = (id: string, patterns: unknown[] = ["ls"]) =>
  frame("permission.asked", { id, sessionID, permission: "bash", patterns, always: [], metadata: {} })
/**
 * The description is unknown on purpose: null or a number makes a question that can't be shown.
 */
const question = (id: string, description: unknown = "") => ({
  id,
  sessionID,
  questions: [{ question: "Так?", header: "Выбор", options: [{ label: "Да", description }] }],
})
/**
 * For polls that wait on connections or requests, which can outlast the one second that
 * expect.poll allows by default.
 */
const patiently = { timeout: 20_000 }

/**
 * Gives every test a fresh host with one subscribed page. The history starts out with a finished
 * answer, so an idle status settles at once unless the test replaces the route.
 */
async function subscribed() {
  const host = await startChatHost()
  host.server.routes[HISTORY] = { body: history({ finish: "stop" }) }
  await host.subscribe()
  return host
}

describe("the stream", () => {
  // Only events side by side are joined: "A" and "1" become "A1", but "A2" stays apart because
  // "B", of another part, stands between them. Joining across it would change the order. The 50
  // file events end as one.
  it("merges only neighbours, and gives deltas the type of their part", async () => {
    const host = await subscribed()
    const files = Array.from({ length: 50 }, () => frame("file.watcher.updated"))
    const deltas = [deltaFrame(sessionID, "A"), deltaFrame(sessionID, "1"), deltaFrame(sessionID, "B", "prt_2")]
    await host.deliver(part("prt_1", "old"), part("prt_1", "new"), ...deltas, deltaFrame(sessionID, "A2"), ...files)
    expect(host.story()).toEqual(["message-part", "A1", "B", "A2", "project-files-updated"])
    expect(host.all("message-part")[0]!.block).toMatchObject({ text: "new" })
    // The type comes from the part announced before. Nothing announced prt_2, so the delta "B" has
    // none.
    expect(host.all("assistant-delta").map(({ partType }) => partType)).toEqual(["reasoning", undefined, "reasoning"])
  })

  it("loses nothing of a burst, or of a letter that two chunks share", async () => {
    const host = await subscribed()
    const words = Array.from({ length: 2000 }, (_, index) => `я${index} `)
    const bytes = Buffer.from(words.map((word) => deltaFrame(sessionID, word)).join(""))
    // The letter я takes two bytes in UTF-8, so one byte past its start cuts it in half.
    const cut = bytes.indexOf("я1 ") + 1
    const [stream] = host.server.streams
    stream!.write(bytes.subarray(0, cut))
    // Waits until the first chunk has been handled; otherwise both writes could arrive as one and
    // the cut would test nothing.
    await host.until("assistant-delta")
    stream!.write(bytes.subarray(cut))
    await host.deliver()
    expect(host.story().join("")).toBe(words.join(""))
  })

  it("is one for a page and a project, and ends with its own page only", async () => {
    const { server, shell, page, workspace, subscribe, deliver } = await subscribed()
    // The same page and project again: this must not open a second stream, which the count of two
    // requests at the end confirms.
    await subscribe()
    const other = shell.openPage()
    await other.request("events:subscribe", workspace)
    await expect.poll(() => server.streams.size, patiently).toBe(2)
    other.destroy()
    await expect.poll(() => server.streams.size, patiently).toBe(1)
    await deliver()
    // An explicit null is refused as a bad project, while a call with no argument ends the page's
    // subscription.
    await expect(page.request("events:unsubscribe", null)).rejects.toThrow("Некорректная ссылка на проект")
    await page.request("events:unsubscribe")
    await expect.poll(() => server.streams.size, patiently).toBe(0)
    expect(server.asked("GET /event")).toHaveLength(2)
  })

  // The idle status is never sent, so the host must find out from the history that the run ended
  // while the stream was down.
  it("connects again, and settles the run that ended meanwhile", async () => {
    const host = await subscribed()
    await host.deliver(busy)
    host.server.endStreams()
    await host.until("session-settled")
    expect(host.story()).toEqual(["busy", "session-settled"])
    expect(host.complaints).toHaveBeenCalledWith("Не удалось подключиться к потоку событий")
  })

  it("takes its end after a change of mode for no failure", async () => {
    const host = await subscribed()
    // Ends the streams from within a request that the mode change makes, so the break falls inside
    // the change. Unlike a break at any other time, it must leave no complaint.
    host.server.routes["GET /experimental/session"] = () => {
      host.server.endStreams()
      return { body: [] }
    }
    await host.page.request("agent:set-approval-mode", { workspace: host.workspace, mode: "ask" })
    await host.until("event-stream-connected", 2)
    expect(host.complaints).not.toHaveBeenCalled()
  })

  it("tells the context usage once the size is known, and only the newest", async () => {
    const host = await subscribed()
    host.server.routes["GET /api/model"] = { body: { data: [{ id: "m", providerID: "p", limit: { context: 900 } }] } }
    const usage = (input: number) => answer({ providerID: "p", modelID: "m", tokens: { input, cache: { read: 5 } } })
    // Both arrive before the model's limit is known. Only the second is told, as 20 input and 5
    // cached tokens, 25 of 900.
    await host.deliver(usage(10), usage(20))
    await host.until("context-usage")
    await host.deliver(usage(30))
    expect(await host.until("context-usage", 2)).toMatchObject([{ used: 25, size: 900 }, { used: 35 }])
    // The third usage, 30 + 5 = 35, uses the limit already fetched.
    expect(host.server.asked("GET /api/model")).toHaveLength(1)
  })
})

describe("the end of a run", () => {
  it("waits for the stored answer, and only then is idle", async () => {
    const host = await subscribed()
    // The answer stays unfinished until more than two reads are recorded, so the host has to read
    // again before it can settle.
    host.server.routes[HISTORY] = () => ({
      body: history(host.server.asked(HISTORY).length > 2 ? { finish: "stop" } : {}),
    })
    // The second idle comes while the first still waits, and must not overtake the settled
    // history.
    await host.deliver(busy, idle, idle)
    await host.until("session-status", 3)
    expect(host.story()).toEqual(["busy", "session-settled", "idle", "idle"])
    expect(host.all("session-settled")[0]!.messages[1]).toMatchObject({ completed: true })
  })

  it("is no end when the session is busy again within one flush", async () => {
    const host = await subscribed()
    await host.deliver(failure(), idle, busy)
    // Accounts for the single history read counted below: the host made none of its own, because
    // busy cancelled the end.
    await host.page.request("chat:messages", host.chat)
    expect(host.server.asked(HISTORY)).toHaveLength(1)
    expect(host.story()).toEqual(["error", "busy"])
  })

  // The first overflow is followed by busy, so the run goes on and no error is shown. The second
  // is followed by idle, and then it is told, before the history settles.
  it("comes with a full context only when no compaction follows", async () => {
    const host = await subscribed()
    const overflow = frame("session.error", {
      sessionID,
      error: { name: "ContextOverflowError", data: { message: "" } },
    })
    await host.deliver(busy, overflow, busy, overflow, idle)
    await host.until("session-status", 3)
    expect(host.story()).toEqual(["busy", "busy", "error", "session-settled", "idle"])
  })

  it("is overtaken by a run that begins while the history is read", async () => {
    const host = await subscribed()
    // Holds the history back until a new run has begun, which fixes the order without timers.
    const held = Promise.withResolvers<void>()
    host.server.routes[HISTORY] = () => held.promise.then(() => ({ body: history({ finish: "stop" }) }))
    await host.deliver(idle)
    // Delivered apart from the idle, so that the read for the first run is already under way. That
    // idle is now outdated and is never told.
    await host.deliver(busy)
    held.resolve()
    await host.deliver(idle)
    await host.until("session-status", 2)
    expect(host.story()).toEqual(["busy", "session-settled", "idle"])
  })

  it("needs no answer after an error, also at the idle status that comes later", async () => {
    const host = await subscribed()
    // This history has no answer at all. After an error that is enough to settle, and the later
    // idle settles once more before it is told.
    host.server.routes[HISTORY] = { body: history() }
    await host.deliver(failure())
    await host.until("session-settled")
    await host.deliver(idle)
    await host.until("session-status")
    expect(host.story()).toEqual(["error", "session-settled", "session-settled", "idle"])
  })

  // After the failed settlement the first idle is told anyway, so the chat does not stay busy. The
  // second idle waits for the recovery, which succeeds once the route gives a finished answer.
  it("says when the history does not settle, and delivers it later with what waited", async () => {
    const host = await subscribed()
    host.server.routes[HISTORY] = { body: history({}) }
    await host.deliver(idle)
    await host.until("session-status")
    await host.deliver(idle)
    host.server.routes[HISTORY] = { body: history({ finish: "stop" }) }
    await host.until("session-status", 2)
    expect(host.story()).toEqual(["session-settlement-failed", "idle", "session-settled", "idle"])
  })

  it("reads a long history over a slow link with growing patience", async () => {
    const host = await subscribed()
    // The timer resolves to its second argument, so each read answers correctly but only after 1.6
    // seconds.
    host.server.routes[HISTORY] = () => sleep(1600, { body: history({ finish: "stop" }) })
    await host.deliver(idle)
    await host.until("session-status")
    expect(host.story()).toEqual(["session-settled", "idle"])
    const reads = host.server.asked(HISTORY).length
    await host.deliver(idle)
    await host.until("session-status", 2)
    // One more read is enough, so the patience gained during the first end is kept for the next.
    expect(host.server.asked(HISTORY)).toHaveLength(reads + 1)
  })

  // Here the stored answer exists but is unfinished, so an error does not settle it. The second
  // failure must still bring its own failed settlement, even though the first is unresolved.
  it("is told again for a prompt that fails while an earlier run's history still does not settle", async () => {
    const host = await subscribed()
    host.server.routes[HISTORY] = { body: history({}) }
    await host.deliver(failure(), idle)
    await host.until("session-status")
    await host.deliver(failure())
    await host.until("session-settlement-failed", 2)
    expect(host.story()).toEqual(["error", "session-settlement-failed", "idle", "error", "session-settlement-failed"])
  })

  it("comes with a reason when the connection to the server's host is lost", async () => {
    const host = await subscribed()
    await host.deliver(busy)
    // The text of this error becomes the start of the message shown, with a sentence added that
    // the run has stopped.
    host.server.loseConnection(new Error("Связь прервана"))
    await host.until("event-stream-connected", 2)
    expect(host.story()).toEqual(["busy", "error", "session-settlement-failed"])
    expect(host.all("error")).toMatchObject([{ sessionID, message: "Связь прервана. Выполнение остановлено." }])
  })

  it("gives up on a chat that is gone", async () => {
    const host = await subscribed()
    // Without the route the history can't be found. The idle is still told, but nothing settles
    // and no complaint about a failed reload is made.
    delete host.server.routes[HISTORY]
    await host.deliver(idle)
    await host.until("session-status")
    // This one waits for the recovery's end.
    await host.deliver(idle)
    await host.until("session-status", 2)
    expect(host.complaints).not.toHaveBeenCalledWith("Не удалось повторно загрузить историю завершённого запуска")
    expect(host.all("session-settled")).toEqual([])
  })
})

describe("a 401", () => {
  // The same frame serves both tests; what differs is whether the account service accepts the
  // token.
  const refusal = failure({ message: "Нет", statusCode: 401 })

  it("is only shown while the account service accepts the token", async () => {
    const host = await subscribed()
    await host.deliver(refusal)
    expect(await host.until("error")).toMatchObject([{ message: "Нет" }])
    expect(host.state).toEqual({ token: "token", isServerStopped: false })
  })

  it("ends a sign-in that the account service refuses too", async () => {
    const host = await subscribed()
    // Now the token is dropped and the server stopped, and the refusal is not shown as an error in
    // the chat.
    host.account.isRefused = true
    await host.deliver(refusal)
    await expect.poll(() => host.state, patiently).toEqual({ token: "", isServerStopped: true })
    expect(host.all("error")).toEqual([])
  })
})

describe("what the agent asks", () => {
  it("is answered once by the host in the mode full, and shown when that fails", async () => {
    const host = await subscribed()
    const { routes } = host.server
    // With everything allowed the mode is full. Only per_1 has a reply route, so the reply to
    // per_2 fails and that request goes to the page.
    routes["GET /config"] = { body: { permission: { "*": "allow", task: "allow", todowrite: "allow" } } }
    routes["POST /permission/per_1/reply"] = { body: true }
    await host.deliver(permission("per_1"), permission("per_2"))
    expect(await host.until("permission-asked")).toMatchObject([{ request: { id: "per_2" } }])
    const replies = () => host.server.asked("POST /permission/per_1/reply")
    await expect.poll(replies, patiently).toMatchObject([{ body: { reply: "once" } }])
  })

  it("is not shown once it is resolved", async () => {
    const host = await subscribed()
    const replied = (kind: string, requestID: string) => frame(`${kind}.replied`, { sessionID, requestID })
    // The reply comes before its question, so the host must remember it and not show the question
    // afterwards.
    await host.deliver(replied("question", "que_1"), frame("question.asked", question("que_1")))
    // per_1 is asked and resolved in one delivery. per_2 marks the end: once it is shown, per_1
    // would have been too.
    await host.deliver(permission("per_1"), replied("permission", "per_1"), permission("per_2"))
    await host.until("permission-asked")
    expect(host.story()).toEqual(["question-resolved", "permission-resolved", "permission-asked"])
  })

  it("is rejected when it can't be shown, from the stream and from the pending list", async () => {
    const host = await subscribed()
    // que_2 has a number for its description and is rejected, while que_3 from the same list is
    // still returned.
    host.server.routes["GET /question"] = { body: [question("que_2", 2), question("que_3")] }
    await host.deliver(frame("question.asked", question("que_1", null)), permission("per_1", [1]))
    expect(await host.page.request("agent:questions", host.workspace)).toEqual([question("que_3")])
    const error = { sessionID, message: "Агент отправил запрос, который не удалось показать" }
    // One error for each of que_1, per_1 and que_2.
    expect(host.all("error")).toMatchObject([error, error, error])
    // Sorted, because the order in which the rejections go out is not part of the rule.
    const posts = () => host.server.requests.flatMap(({ route }) => (route.startsWith("POST") ? route : [])).toSorted()
    await expect
      .poll(posts, patiently)
      .toEqual(["POST /permission/per_1/reply", "POST /question/que_1/reject", "POST /question/que_2/reject"])
    expect(host.server.asked("POST /permission/per_1/reply")[0]!.body).toEqual({ reply: "reject" })
  })
})

describe("notifications", () => {
  // The last number is the notifications expected after two ends. Rows override the defaults,
  // under which one is due: window not focused, another chat open, notifications on. In the last
  // row the history holds a finished answer, but from before the failed prompt.
  it.each([
    ["the window shows another chat", { focused: true, open: "ses_9" }, 1],
    ["the window shows it, but the user is elsewhere", { focused: false, open: sessionID }, 1],
    ["the user looks at it", { focused: true, open: sessionID }, 0],
    ["they are switched off", { enabled: false }, 0],
    ["the prompt failed behind an earlier answer", { frames: [failure()] }, 0],
  ] as [string, { focused?: boolean; open?: string; enabled?: boolean; frames?: string[] }, number][])(
    "about a finished run when %s: %j, %i",
    async (_, { focused = false, open = "ses_9", enabled = true, frames = [] }, count) => {
      const { server, shell, page, chat, workspace, deliver, until } = await subscribed()
      server.routes["POST /session/ses_1/resume"] = { status: 204 }
      shell.answers.focused = focused
      await page.request("notifications:set-system-enabled", enabled)
      await page.request("notifications:set-active-chat-session", { workspace, sessionID: open })
      await page.request("agent:resume", chat)
      // The run is resumed once but ends twice, so a second idle must not notify again.
      for (const round of [1, 2]) {
        await deliver(...frames, idle)
        await until("session-status", round)
      }
      expect(shell.seen.notifications).toHaveLength(count)
    },
  )

  it("come once for the permissions that wait together, again after a stopped run, and open their chat", async () => {
    const { shell, page, chat, deliver, until } = await subscribed()
    await deliver(permission("per_1"), permission("per_2"))
    // Both requests are on the page before the notifications are counted, so one notification
    // stands for the two.
    await until("permission-asked", 2)
    await expect.poll(() => shell.seen.notifications).toMatchObject([{ body: "Агент ждёт разрешения", silent: false }])
    // Ending the run clears the wait, so per_3 notifies anew. The idle adds none of its own, or
    // the count would exceed two.
    await deliver(idle)
    await until("session-status")
    await deliver(permission("per_3"))
    await until("permission-asked", 3)
    await expect.poll(() => shell.seen.notifications).toHaveLength(2)

    shell.seen.notifications[0]!.click()
    expect(shell.seen.calls).toEqual(["focus"])
    expect(page.pushed("notification:open-chat")).toEqual([chat])
  })

  it("of a sub-agent open the chat that it works for, and don't come while the user looks at that", async () => {
    const { server, shell, page, workspace, deliver } = await subscribed()
    // Takes the waiting notifications out and clicks them, so a repeated poll clicks none twice.
    // The IDs returned add up over the whole test.
    const opened = () => {
      for (const { click } of shell.seen.notifications.splice(0)) click()
      return page.pushed<{ sessionID: string }>("notification:open-chat").map((chat) => chat.sessionID)
    }
    // ses_1 works for ses_2 and that for ses_3, which has no parent and is the chat to open.
    for (const [id, parentID] of [["ses_1", "ses_2"], ["ses_2", "ses_3"], ["ses_3"]]) {
      server.routes[`GET /session/${id}`] = { body: { id, parentID } }
    }
    shell.answers.focused = true
    await page.request("notifications:set-active-chat-session", { workspace, sessionID: "ses_3" })
    await deliver(frame("question.asked", question("que_1")))
    // Waits until the search has reached ses_3, so that the missing notification is a decision and
    // not just a delay.
    await expect.poll(() => server.asked("GET /session/ses_3"), patiently).toHaveLength(1)
    // A chat the user is not looking at. Its notification being the only one shows that que_1 gave
    // none.
    await deliver(frame("question.asked", { ...question("que_2"), sessionID: "ses_9" }))
    await expect.poll(opened, patiently).toEqual(["ses_9"])

    // ses_3 is still the open chat, but without focus the request of ses_1 does notify, and opens
    // ses_3.
    shell.answers.focused = false
    await deliver(permission("per_1"))
    await expect.poll(opened, patiently).toEqual(["ses_9", "ses_3"])

    // Now the parents form a ring, from ses_1 through ses_2 and ses_3 back to ses_1. The search
    // must still end, and the click opens ses_1, the session that asked.
    server.routes["GET /session/ses_3"] = { body: { id: "ses_3", parentID: "ses_1" } }
    await deliver(frame("question.asked", question("que_3")))
    await expect.poll(opened, patiently).toEqual(["ses_9", "ses_3", "ses_1"])
  })
})
