// Opening, paging, compacting, reverting and editing a chat, and loading its sub-tasks.
import { afterEach, describe, expect, test, vi } from "vitest"
import type { PromptAttachment } from "../../bridge/records/chat.ts"
import { answered } from "../testing/app.ts"
import { openChatSession } from "../testing/chat-session.ts"
import { assistantMessage, compactionBlock, failWith, taskBlock, userMessage, workspace } from "../testing/desktop.ts"

// Runs a chat controller against a scripted desktop and checks its list, flags, reported errors
// and the requests it made. `desktop.script` puts other answers in place and `desktop.standard`
// brings the usual ones back, so the order of scripting and asking decides which answer a request
// gets. Run events are pushed in between, and `answered()` or a poll waits for what they set off.
// Real timers come back after each test, or the next one would wait on a clock that nobody moves.
afterEach(() => vi.useRealTimers())

/**
 * Two messages for each turn with fixed ids: `turns(60)` is 120 messages, u0, a0 up to u59, a59. A
 * second call gives equal messages, so it also serves as the expected list.
 */
const turns = (count: number) =>
  Array.from({ length: count }, (_, n) => [
    userMessage(`u${n}`, `Вопрос ${n}`),
    assistantMessage(`a${n}`, `Ответ ${n}`),
  ]).flat()

/**
 * Answers with no prompt between them, which makes them parts of one long turn.
 */
const steps = (count: number) => Array.from({ length: count }, (_, n) => assistantMessage(`s${n}`, `Шаг ${n}`))

describe("opening", () => {
  test("the last chat asked for wins, and the draft comes along", async () => {
    const { desktop, chat, open, texts } = await openChatSession(turns(1), {
      histories: { b: [userMessage("b", "Чужое")] },
    })
    chat.prompt = "Черновик"
    // The request for `b` hangs while `a` is answered, so the chat asked for first gets its
    // history last. The standard script must be back before `open("a")`, or awaiting it would
    // never end.
    const release = desktop.hold("listMessages")
    const slow = open("b")
    desktop.script(desktop.standard)
    await open("a")
    release()
    await slow
    expect([texts(), chat.opening, chat.prompt]).toEqual([["Вопрос 0", "Ответ 0"], false, "Черновик"])
  })

  test("a chat whose history failed to load is loaded again, an open one is not", async () => {
    const { desktop, chat, open, texts } = await openChatSession([], { histories: { b: turns(1) } })
    desktop.script({ listMessages: failWith("Сбой") })
    await expect(open("b")).rejects.toThrow("Сбой")
    expect(chat.opening).toBe(false)
    desktop.script(desktop.standard)
    await open("b")
    await open("b")
    // Three requests: the first opening of `a`, the failed one of `b` and its repeat. The last
    // `open("b")` adds none, because `b` is already open.
    expect([texts().length, desktop.calls("listMessages").length]).toEqual([2, 3])
  })

  test("a status that comes after the history makes the chat running", async () => {
    const histories = { b: [userMessage("u", "Вопрос"), assistantMessage("m", "Дума", { completed: undefined })] }
    const { desktop, chat, open } = await openChatSession([], { histories, statuses: { b: "busy" } })
    // Only the status is held back. The history alone, though its last answer is not completed,
    // leaves `running` false; the late "busy" then sets it and marks that answer as pending.
    const release = desktop.hold("getRunStatus")
    await open("b")
    expect([chat.messages.length, chat.running]).toEqual([2, false])
    release()
    await answered()
    expect([chat.running, chat.messages[1]?.pending]).toEqual([true, true])
  })
})

test("older pages come in front, may be retried, and stop at a cursor met twice", async () => {
  const { desktop, chat, errors } = await openChatSession(turns(60))
  // The newest page is the last 50 of 120 messages and begins at u35, which is also its cursor.
  // The failed load takes that cursor off the list of requested ones, or the retry would count as
  // a repetition and stop the paging.
  desktop.script({ listMessages: failWith("Сбой") })
  await chat.loadOlderMessages()
  desktop.script(desktop.standard)
  await chat.loadOlderMessages()
  // Two pages of 50 are there now, so the first 20 messages, u0 to a9, are still missing.
  expect(chat.messages).toEqual(turns(60).slice(20))

  // These 22 messages overlap the list by u10 and a10, which must not appear twice. The cursor u35
  // was already used for the first older page, so the page is still added but paging ends with an
  // error.
  desktop.script({ listMessages: () => ({ messages: turns(11), nextCursor: "u35" }) })
  await chat.loadOlderMessages()
  expect([chat.messages, chat.hasOlderMessages]).toEqual([turns(60), false])
  expect(errors).toEqual(["Сбой", "Обнаружен повторяющийся курсор старой истории (u35); пагинация остановлена."])
})

test("a context usage event wins over a load that began before it", async () => {
  const { desktop, chat, agent } = await openChatSession()
  const usage = {
    messageID: "m",
    model: { modelID: "m", providerID: "p" },
    size: 100,
    input: 1,
    cache: { read: 0, write: 0 },
  }
  desktop.script({ getChatContextUsage: () => ({ ...usage, used: 1 }) })
  const loading = chat.refreshContextUsage()
  // The event arrives while the load is under way and makes its answer outdated: 50 stays,
  // although the load brings 1 afterwards.
  agent.push({ type: "context-usage", ...usage, used: 50 })
  await loading
  expect(chat.contextUsage).toEqual({ ...usage, used: 50 })
})

test("compacting is refused while the server is busy, and otherwise lasts until its result is there", async () => {
  const { desktop, chat } = await openChatSession(turns(1))
  desktop.script({ summarizeSession: () => {} })
  // The refusal comes from the server's status, as no run is going on in the chat itself.
  desktop.host.statuses.a = "busy"
  expect([await chat.summarizeContext(), chat.compactingContext]).toEqual([false, false])

  desktop.host.statuses = {}
  expect([await chat.summarizeContext(), chat.compactingContext]).toEqual([true, true])
  const result = compactionBlock("c", { status: "completed", summary: "Итог" })
  // No event announces the result. It is only put into the history, and compacting ends once the
  // completed block is found there, hence the poll.
  desktop.host.histories.a?.push(assistantMessage("m", [result]))
  await expect.poll(() => [chat.compactingContext, chat.messages.at(-1)?.blocks]).toEqual([false, [result]])
})

describe("reverting and editing", () => {
  const edited = (prompt: string, attachments: PromptAttachment[] = []) => ({
    prompt,
    attachments,
    stagedDocuments: [],
  })

  // A turn that hands its work to a sub-agent. The ids carry the child's name, so the turns of
  // different sessions stay apart.
  const delegated = (child: string) => [
    userMessage(`u-${child}`, "Сделай"),
    assistantMessage(`a-${child}`, [taskBlock(child, child)]),
  ]
  // Three levels: `a` started `child`, which started `grandchild`. A new object for each call,
  // because tests add messages to the histories.
  const family = () => ({
    parents: { child: "a", grandchild: "child" },
    histories: { child: delegated("grandchild"), grandchild: turns(1) },
  })

  test("sub-agents are reverted deepest first, and one that fails is named after the chat's own revert", async () => {
    const { desktop, chat, errors } = await openChatSession(delegated("child"), family())
    // Its prompt lies behind the newest page.
    desktop.host.histories.grandchild?.push(...steps(60))
    // Only the deepest session fails. The two above it must be reverted all the same, and both
    // answer with the same warning.
    desktop.script({
      revertChatMessage: ({ sessionID, messageID }) =>
        sessionID === "grandchild" ? failWith("Сбой")() : { revertMessageID: messageID, warning: "Остался a.env" },
    })
    expect(await chat.revertLastTurn("u-child")).toBe(true)
    expect(desktop.calls("revertChatMessage").map(([{ sessionID }]) => sessionID)).toEqual(["grandchild", "child", "a"])
    expect([chat.messages, chat.canRevert, chat.reverting]).toEqual([[], false, false])
    // The failed sub-session comes first, then the warning. The warning text is reported once,
    // however many sessions gave it, because the texts pass through a Set.
    expect(errors).toEqual([expect.stringContaining("одной дочерней сессии"), "Остался a.env"])
  })

  test("what another program takes back goes, and comes back with it", async () => {
    const { desktop, agent, texts } = await openChatSession(turns(2))
    // A revert to u1 leaves u0 and a0, which is 2 messages. Without a revert point all 4 are back,
    // and they have to come from the server, since the list had dropped them.
    for (const [reverts, shown] of [
      [{ a: "u1" }, 2],
      [{}, 4],
    ] as const) {
      desktop.host.reverts = reverts
      agent.push({ type: "session-overview-changed", ...("a" in reverts && { revertMessageID: reverts.a }) })
      await answered()
      expect(texts().length).toBe(shown)
    }
  })

  test("a reverted turn of several pages stays hidden, and older messages still come", async () => {
    // With the prompt `u` the turn has 121 messages. Pages of 50 from the end hold s70 to s119,
    // then s20 to s69, and only the third reaches behind `u`, so two whole pages have nothing to
    // show.
    const long = steps(120)
    const { desktop, chat, agent, open } = await openChatSession([...turns(60), userMessage("u", "Долго")])
    const settle = () =>
      agent.push({ type: "session-settled", messages: long.slice(-50), nextCursor: long.at(-50)!.id })
    // Compares with as many of the last messages as are shown, so the test does not depend on how
    // far paging has got. An empty list fails too, because `slice(-0)` returns all 120.
    const expectEnd = () => expect(chat.messages).toEqual(turns(60).slice(-chat.messages.length))
    desktop.host.histories.a?.push(...long)
    settle()
    await chat.revertLastTurn("u")
    expectEnd()
    await chat.loadOlderMessages()
    expectEnd()
    // The same final page once more, now after the revert. It lies wholly inside the hidden turn,
    // and nothing of it may come back.
    settle()
    expectEnd()
    // A new connection makes the chat read its newest history again, which is another way for the
    // hidden turn to return.
    desktop.push({ type: "event-stream-connected", workspace })
    await answered()
    expectEnd()

    await open("b")
    await open("a")
    expectEnd()
    // Paging must go on from a cursor in front of the hidden turn and reach the very first
    // message.
    while (chat.hasOlderMessages) await chat.loadOlderMessages()
    expect(chat.messages).toEqual(turns(60))
  })

  test("a search for what a revert left ends, whatever the server answers", async () => {
    const { desktop, chat } = await openChatSession()
    // The revert point `u` is in none of the pages and each answer names a new cursor, so neither
    // a hit nor a last page ends the search. It stops with the error after 200 pages.
    const page = { messages: steps(1), revertMessageID: "u" }
    desktop.script({ listMessages: () => ({ ...page, nextCursor: crypto.randomUUID() }) })
    const opening = chat.open({ sessionID: "b", directory: workspace.directory })
    await expect(opening).rejects.toThrow("Сервер вернул слишком много сообщений")
  })

  test.each(["checkpoint", "messages"] as const)(
    "an edit by %s replaces the turn and leaves the draft",
    async (mode) => {
      const { desktop, chat, texts } = await openChatSession(turns(2))
      chat.prompt = "Черновик"
      expect(await chat.submitEditedMessage("u1", edited(" Иначе "), mode)).toBe(true)
      expect([texts(), chat.prompt]).toEqual([["Вопрос 0", "Ответ 0", "Иначе"], "Черновик"])
      const deleted = desktop.calls("deleteChatMessage").map(([{ messageID }]) => messageID)
      // Deleting goes from the newest message back, a1 before u1. A checkpoint edit reverts
      // instead and deletes nothing.
      expect(deleted).toEqual(mode === "messages" ? ["a1", "u1"] : [])
    },
  )

  test("a prompt that was never sent is replaced alone, and stays when the turns around it are", async () => {
    const { desktop, chat, agent, submit, texts } = await openChatSession(turns(1))
    const failing = { sendPrompt: failWith("Нет связи") }
    desktop.script(failing)
    await submit("Первый")
    // The failed prompt stays in the list under an id of the page's own, which the server does not
    // know.
    const unsent = chat.messages.at(-1)!.id
    desktop.script(desktop.standard)
    await submit("Второй")
    agent.say("Готово")
    agent.finish()
    await answered()

    desktop.script(failing)
    // Sending fails again, so the answer is false, but the new text has taken the old one's place
    // and moved to the end. No deletion is requested, as the server has nothing to delete.
    expect(await chat.submitEditedMessage(unsent, edited("Первый иначе"), "messages")).toBe(false)
    expect(texts()).toEqual(["Вопрос 0", "Ответ 0", "Второй", "Готово", "Первый иначе"])
    expect(desktop.calls("deleteChatMessage")).toEqual([])

    desktop.script(desktop.standard)
    expect(await chat.submitEditedMessage("u0", edited("Сначала"), "messages")).toBe(true)
    // The edit of u0 takes away what the server had from there on. The unsent prompt stood behind
    // u0 as well and still stays.
    expect(texts()).toEqual(["Первый иначе", "Сначала"])
  })

  test("the first prompt of a new chat is replaced when it was never sent", async () => {
    const { desktop, chat, submit, texts } = await openChatSession()
    // The chat is new again and its list empty, so the failed prompt below is `messages[0]`.
    chat.reset()
    desktop.script({ sendPrompt: failWith("Нет связи") })
    await submit("Первый")
    desktop.script(desktop.standard)
    expect(await chat.submitEditedMessage(chat.messages[0]!.id, edited("Иначе"), "messages")).toBe(true)
    expect(texts()).toEqual(["Иначе"])
  })

  test.each([
    [() => "busy" as const, "Сервер не подтвердил завершение отката. Повторите отправку."],
    [() => new Promise<never>(() => {}), "Сервер не подтвердил завершение отката. Повторите отправку."],
    [() => undefined, "Сервер вернул неизвестный статус после отката. Повторите отправку."],
  ])("an edit that fails after the revert goes to the draft (%#)", async (getRunStatus, error) => {
    const { desktop, chat, errors, sent } = await openChatSession(turns(1))
    const picture = { name: "a.jpg", mime: "image/jpeg", dataUrl: "data:", size: 0 }
    vi.useFakeTimers()
    desktop.script({ getRunStatus })
    chat.prompt = "Черновик"
    // Not awaited yet: the wait for a settled status only ends when the fake clock moves, and the
    // second case never gets a status at all.
    const answer = chat.submitEditedMessage("u0", edited("Иначе", [picture]), "checkpoint")
    await vi.advanceTimersByTimeAsync(2000)
    expect([await answer, sent(), errors]).toEqual([false, [], [error]])
    // Nothing was sent, so the edited text joins the draft after a blank line and the picture goes
    // along. Neither text replaces the other.
    expect([chat.prompt, chat.attachments]).toEqual(["Черновик\n\nИначе", [picture]])
  })

  test("a deletion that the server refuses half-way shows what is left", async () => {
    const { desktop, chat, errors, texts } = await openChatSession(turns(2))
    desktop.script({
      // Deletion runs a1, u1, a0, u0. The first succeeds and the second answers false, so a0 and
      // u0 are never asked for and three messages are left.
      deleteChatMessage: (request) => request.messageID === "a1" && desktop.standard.deleteChatMessage(request),
    })
    expect(await chat.submitEditedMessage("u0", edited("Иначе"), "messages")).toBe(false)
    expect([texts(), errors]).toEqual([
      ["Вопрос 0", "Ответ 0", "Вопрос 1"],
      ["Сервер не подтвердил удаление сообщения"],
    ])
  })

  test("a whole tree of sub-tasks is loaded into its task block", async () => {
    const { chat } = await openChatSession(delegated("child"), family())
    // `toMatchObject` wants arrays of equal length, so the activity holds the sub-agent's answer
    // alone and not its prompt.
    const grandchild = { status: "idle", activity: [{ text: "Ответ 0" }] }
    await expect
      .poll(() => chat.messages[1]?.blocks)
      .toMatchObject([{ subtask: { activity: [{ subtask: grandchild }] } }])
  })
})

test.each(["loads", "fails"])(
  "a streaming sub-agent whose history %s causes one walk, not one a frame",
  async (outcome) => {
    const { desktop, chat, agent, submit } = await openChatSession(turns(1), { parents: { child: "a" } })
    vi.useFakeTimers()
    if (outcome === "fails") desktop.script({ listMessages: failWith("Сбой") })
    await submit("Делегируй")
    const [earlier] = chat.messages
    // Only requests for the children of `a` count, one for each walk. Those for sessions further
    // down would blur the number.
    const walks = () => desktop.calls("listChildSessions").filter(([{ sessionID }]) => sessionID === "a")
    agent.part(taskBlock("task", "child"))
    for (const word of ["раз ", "два ", "три"]) {
      desktop.agent("child").say(word)
      // Long enough for a frame to be drawn between two words, so a walk for each frame would show
      // up as three.
      await vi.advanceTimersByTimeAsync(20)
    }
    expect(chat.messages.at(-1)?.blocks).toMatchObject([{ subtask: { activity: [{ text: "раз два три" }] } }])
    // The same object, not just an equal one: streaming into the last message must leave the
    // others untouched.
    expect(chat.messages[0]).toBe(earlier)
    expect(walks()).toHaveLength(1)

    // After a pause a failed history is tried once more with the next word, which makes 2 walks. A
    // loaded one needs no second.
    await vi.advanceTimersByTimeAsync(5000)
    desktop.agent("child").say("!")
    await vi.advanceTimersByTimeAsync(20)
    expect(walks()).toHaveLength(outcome === "fails" ? 2 : 1)
  },
)
