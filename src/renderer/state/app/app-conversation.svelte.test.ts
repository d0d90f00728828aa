// Whole conversations through the real app controller, as the user would have them.
import { flushSync } from "svelte"
import { afterEach, expect, test, vi } from "vitest"
import type { PresentedMessage } from "../../chat-state/presented-message.ts"
import { questionDrafts } from "../../chat-state/question-drafts.svelte.ts"
import { answered, shownToasts, startApp } from "../../testing/app.ts"
import {
  assistantMessage,
  chatInfo,
  chatProject,
  createDesktop,
  failWith,
  permissionRequest,
  questionRequest,
  type TestDesktop,
  taskBlock,
  userMessage,
  workspace,
} from "../../testing/desktop.ts"
import type { AppController } from "./app-controller.ts"

// Runs after a failed test too, so fake timers and spies do not leak into the next one.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const twoChats = () =>
  createDesktop({
    projects: [chatProject(workspace.directory), chatProject("/blog")],
    chats: [chatInfo("a"), chatInfo("b", { directory: "/blog" })],
    histories: { b: [userMessage("b1", "Привет"), assistantMessage("b2", "Здравствуйте")] },
  })

const texts = (app: AppController) => app.messages.map(({ text }) => text)
/**
 * Each recorded call is its list of arguments, with the request first. The result is the prompts
 * in the order in which they reached the host.
 */
const sent = (desktop: TestDesktop) => desktop.calls("sendPrompt").map(([request]) => request.prompt)
/**
 * Render keys exist only on the app's side. Without them the messages can be compared exactly with
 * the host's history.
 */
const withoutKeys = (messages: PresentedMessage[]) => messages.map(({ renderKey: _renderKey, ...message }) => message)

/**
 * The first prompt starts a run when none is active, and those after it join the queue. Either way
 * `submit` must answer `true`.
 */
async function submit(app: AppController, ...prompts: string[]) {
  for (const prompt of prompts) {
    app.prompt = prompt
    expect(await app.submit()).toBe(true)
  }
}

/**
 * Ends the current turn of chat `a`, then waits, so that a queued prompt has gone out before the
 * caller looks.
 */
async function answer(desktop: TestDesktop, failure?: { message: string; kind?: "billing" }) {
  desktop.agent("a").say("Готово")
  desktop.agent("a").finish(failure)
  await answered()
}

test("a first prompt shows at once, its answer grows, and both rows survive the settled history", async () => {
  const desktop = createDesktop()
  const app = await startApp(desktop)
  const drawn: string[] = []
  // An effect outside a component needs a root of its own, which `stop` disposes of at the end. It
  // records every state of the texts that the screen would draw.
  const stop = $effect.root(() => {
    $effect(() => void drawn.push(texts(app).join("|")))
  })

  app.prompt = " Привет "
  const submitted = app.submit()
  // Checked before the submission is awaited: the row with the trimmed text, the emptied input and
  // the running state do not wait for the host.
  expect(app.messages).toMatchObject([{ text: "Привет", source: "local" }])
  expect([app.prompt, app.running]).toEqual(["", true])
  await submitted
  await answered()
  expect(app.messages).toMatchObject([{ source: "admitted" }])
  // No chat was open, so the first prompt has created one, and its title is that prompt.
  expect([app.sessionID, app.activeChatTitle, app.runningChatIDs]).toEqual(["ses_1", "Привет", ["ses_1"]])

  // The deltas between two frames are drawn together.
  for (const delta of ["Здрав", "ст", "вуйте"]) {
    desktop.agent("ses_1").say(delta)
    // Forces the effect to run after each delta. A delta applied at once would therefore be
    // recorded by itself.
    flushSync()
  }
  // The first delta is drawn alone, and the next two appear in one step: `Здравст` is never
  // recorded.
  await expect.poll(() => drawn.slice(-2)).toEqual(["Привет|Здрав", "Привет|Здравствуйте"])
  const keys = app.messages.map(({ renderKey }) => renderKey)

  desktop.agent("ses_1").finish()
  await answered()
  expect(withoutKeys(app.messages)).toEqual(desktop.host.histories.ses_1)
  // Equal keys let the rows stay in place when the settled history replaces the streamed messages.
  expect(app.messages.map(({ renderKey }) => renderKey)).toEqual(keys)
  // Two lists of missing keys would also be equal, so the check above needs this one.
  expect(keys).not.toContain(undefined)
  expect([app.running, app.runningChatIDs, shownToasts()]).toEqual([false, [], []])
  stop()
})

test("a chat that streams in another project shows every word once when it is opened in mid-answer", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  const agent = desktop.agent("a")
  await submit(app, "Считай")
  agent.say("раз ")
  await app.openChat(desktop.agent("b").chat)
  // Arrives while the other chat is shown. It must not appear there, yet must be found when `a` is
  // opened again.
  agent.say("два ")
  await answered()
  expect([texts(app), app.running, app.runningChatIDs]).toEqual([["Привет", "Здравствуйте"], false, ["a"]])
  expect(desktop.calls("unsubscribeEvents")).toEqual([])

  // Holds the history back so that a delta falls into the middle of the opening. That word may be
  // neither lost nor shown twice.
  const release = desktop.hold("listMessages")
  const opened = app.openChat(agent.chat)
  agent.say("три ")
  release()
  await opened
  expect(app.messages[1]).toMatchObject({ text: "раз два три", pending: true, streamingTextSettled: true })
  // The text above was shown without its trailing space. The joined result proves that the space
  // was kept for the next delta.
  agent.say("четыре")
  expect(texts(app)).toEqual(["Считай", "раз два три четыре"])

  agent.finish()
  await answered()
  expect(withoutKeys(app.messages)).toEqual(desktop.host.histories.a)
  // The stream of `a` was kept through the whole run. Only that of `/blog` is given up, after the
  // user has left it.
  expect(desktop.calls("unsubscribeEvents")).toEqual([[{ kind: "local", directory: "/blog" }]])
})

test("a run that ends while its chat is being opened does not stay running", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop)
  desktop.agent("a").start()
  desktop.agent("a").say("Почти")

  // The run settles while the history is still on its way. Opening must not bring back the running
  // state that held when it began.
  const release = desktop.hold("listMessages")
  const opened = app.openChat(desktop.agent("a").chat)
  desktop.agent("a").finish()
  await answered()
  release()
  await opened
  await answered()
  expect([app.running, app.runningChatIDs]).toEqual([false, []])
  expect(withoutKeys(app.messages)).toEqual(desktop.host.histories.a)
})

test("queued prompts go in their new order, a steer goes first, and a failed answer holds the queue", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  await submit(app, "начало", "один", "два", "три")
  // The queue was один, два, три. Moving index 2 to 0 makes it три, один, два, so три is sent
  // after the first answer.
  app.moveQueuedMessage(app.queuedMessages[2]?.id ?? "", 0)
  await answer(desktop)
  expect(sent(desktop)).toEqual(["начало", "три"])

  app.prompt = "срочно"
  expect(await app.steer("контекст")).toBe(true)
  // The added context follows the typed text after a blank line. The steer overtakes один and два,
  // which were queued earlier.
  await expect.poll(() => sent(desktop).at(-1)).toBe("срочно\n\nконтекст")
  await answered()
  await answer(desktop)
  await answer(desktop, { message: "Модель недоступна" })
  // The first three sent are начало, три and срочно. The good answer to the steer releases один,
  // and the failure of один keeps два in the queue.
  expect(sent(desktop).slice(3)).toEqual(["один"])
  expect([app.running, shownToasts()]).toEqual([false, ["Модель недоступна"]])
  expect(app.queuedMessages).toMatchObject([{ prompt: "два" }])
})

test("an empty balance shows one notice instead of a toast, and holds the queue", async () => {
  const desktop = twoChats()
  const onProfileRefreshRequested = vi.fn()
  const app = await startApp(desktop, { open: "a", onProfileRefreshRequested })
  await submit(app, "начало", "дальше")
  // The failure carries no text of its own, so the notice is worded by the app from the `billing`
  // kind. It also asks for a fresh profile.
  await answer(desktop, { message: "", kind: "billing" })
  expect(app.messages.at(-1)?.blocks).toMatchObject([
    { type: "billing", message: "Для продолжения работы пополните баланс." },
  ])
  expect([sent(desktop), shownToasts()]).toEqual([["начало"], []])
  expect(onProfileRefreshRequested).toHaveBeenCalled()
})

test("after a turn of more steps than one history page, the prompt stays above them and the queue goes on", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  await submit(app, "долго", "дальше")
  for (let step = 0; step < 60; step++) {
    desktop.agent("a").nextStep()
    desktop.agent("a").say(`шаг ${step}`)
  }
  desktop.agent("a").finish()
  await answered()
  // Comparing all ids in order shows that no step is missing or doubled and that the prompt still
  // comes before its steps.
  expect(app.messages.map(({ id }) => id)).toEqual(desktop.host.histories.a?.map(({ id }) => id))
  // Nothing of the finished turn is left pending or marked with a source. The one such message is
  // the queued prompt, which has now been sent.
  expect(app.messages.filter(({ pending, source }) => pending || source)).toMatchObject([{ text: "дальше" }])
})

test("a sub-agent's permission and a question arrive and are answered without any animation frame", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue()
  // The callback is never called, as in a window that is not drawn. Requests that waited for a
  // frame would never show up.
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(1)
  await submit(app, "Делегируй")
  // The parent entry ties the sub-agent's session to chat `a`, so its permission request belongs
  // to the open chat.
  desktop.host.parents.child = "a"
  desktop.agent("a").part(taskBlock("task", "child", { status: "running" }))
  desktop.agent("child").start()
  desktop.agent("child").askPermission(permissionRequest("p", "child"))
  desktop.agent("a").ask(questionRequest("q", "a"))
  await answered()
  expect([app.pendingPermissions, app.pendingQuestions]).toMatchObject([[{ id: "p" }], [{ id: "q" }]])
  // One sound for the permission and one for the question.
  expect(play).toHaveBeenCalledTimes(2)

  await Promise.all([app.replyToPermission("p", { reply: "once" }), app.answerQuestion("q", [["Да"]])])
  // The reply must name the sub-agent's session, which asked, and not that of the open chat.
  expect(desktop.calls("replyToPermission")).toEqual([
    [{ workspace, sessionID: "child", requestID: "p", reply: { reply: "once" } }],
  ])
  // Answering ends the requests but not the run, and the sub-agent is not counted as a running
  // chat.
  expect([app.pendingPermissions, app.pendingQuestions, app.running, app.runningChatIDs]).toEqual([[], [], true, ["a"]])

  await submit(app, "дальше")
  await answer(desktop)
  expect(sent(desktop)).toEqual(["Делегируй", "дальше"])
})

test("after a stop nothing is pending, though the server withdraws a permission silently", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  await submit(app, "Начни")
  desktop.agent("a").askPermission(permissionRequest("p", "a"))
  desktop.agent("a").ask(questionRequest("q", "a"))
  await answered()
  expect(await app.stopRun()).toBe(true)
  await expect.poll(() => [app.running, app.pendingPermissions, app.pendingQuestions]).toEqual([false, [], []])
  // The question is rejected through the host, once. The permission has to be dropped by the app
  // itself, as no event announces its end.
  expect([desktop.calls("rejectQuestion").length, shownToasts(), app.canResumeTask]).toEqual([1, [], true])
})

test.each<[how: string, end: (desktop: TestDesktop) => unknown]>([
  ["is answered elsewhere", (desktop) => desktop.agent("a").push({ type: "question-resolved", requestID: "q" })],
  ["goes with a run that is stopped", (desktop) => desktop.agent("a").finish({ message: "", kind: "stop" })],
  [
    "ends with its server",
    (desktop) => desktop.push({ type: "server", status: "ready", url: "http://127.0.0.1:5000" }),
  ],
])("a half-given answer waits while the user looks at another chat, until its question %s", async (_how, end) => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  await submit(app, "Начни")
  const question = questionRequest("q", "a")
  desktop.agent("a").ask(question)
  await answered()
  questionDrafts.keep(question, 0, { picked: [], typed: "Postgres" })
  // Leaves the chat, returns and leaves again, so the draft must survive both directions. The
  // question then ends while its chat is not shown.
  for (const id of ["b", "a", "b"]) await app.openChat(desktop.agent(id).chat)
  await answered()
  expect([questionDrafts.of("q"), questionDrafts.holdAnswers]).toEqual([{ 0: { picked: [], typed: "Postgres" } }, true])
  // The host must stop listing the question as well, or a reload could bring it back.
  desktop.host.questions = []
  end(desktop)
  await answered()
  expect(questionDrafts.holdAnswers).toBe(false)
})

test("when the server dies during two runs the page reconnects, nothing stays running, and the next prompt is answered", async () => {
  const desktop = twoChats()
  const app = await startApp(desktop, { open: "a" })
  // This run is in the background and in another project, so the loss of the server has to end a
  // run that is not on screen too.
  desktop.agent("b").start()
  await submit(app, "Начни")
  desktop.agent("a").say("Начина")
  await answered()
  expect(app.runningChatIDs).toEqual(["b", "a"])

  vi.useFakeTimers()
  // The restarted server knows of no run, and until the next script each attempt to reach it
  // fails.
  desktop.host.statuses = {}
  desktop.script({ ensureServerReady: failWith("Ещё не запущен") })
  desktop.push({ type: "server", status: "unavailable", message: "Сервер остановился" })
  await vi.advanceTimersByTimeAsync(1000)
  expect([app.connected, app.serverError]).toEqual([false, "Сервер остановился"])

  desktop.script({
    ensureServerReady() {
      // The ready event is pushed before the call returns, so the app hears of the same server
      // twice during one connection.
      desktop.push({ type: "server", status: "ready", url: "http://127.0.0.1:5000" })
      return { url: "http://127.0.0.1:5000" }
    },
    // The timer lets the subscription call return before its stream reports that it is connected.
    subscribeEvents: (workspace) => void setTimeout(() => desktop.push({ type: "event-stream-connected", workspace })),
  })
  await vi.advanceTimersByTimeAsync(2100)
  expect([app.connected, app.serverError, app.running, app.runningChatIDs]).toEqual([true, "", false, []])
  // The half-written answer may stay as text but must no longer look as if it were still growing.
  expect(app.messages.some(({ pending }) => pending)).toBe(false)

  await submit(app, "Ещё раз")
  desktop.agent("a").nextStep()
  await answer(desktop)
  expect([texts(app).slice(-2), app.running]).toEqual([["Ещё раз", "Готово"], false])
})
