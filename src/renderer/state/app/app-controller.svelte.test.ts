// Projects, the chat list, the connection and the running chats.
import { afterEach, expect, test, vi } from "vitest"
import { answered, shownToasts, startApp } from "../../testing/app.ts"
import { openChatSession } from "../../testing/chat-session.ts"
import {
  chatInfo,
  chatProject,
  createDesktop,
  failWith,
  localWorkspace,
  userMessage,
  workspace,
} from "../../testing/desktop.ts"

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const blog = localWorkspace("/blog")
/**
 * A function, so that each test changes a host of its own.
 */
const shop = () =>
  createDesktop({
    projects: [chatProject(workspace.directory), chatProject("/blog")],
    chats: [chatInfo("a"), chatInfo("b")],
  })

test("three refreshes during a load make one more load, and all wait for it", async () => {
  const desktop = shop()
  const app = await startApp(desktop)
  const before = desktop.calls("getChatOverview").length
  // The first load is under way when the host's chats change. The three later calls share one
  // further load, which makes two requests for four calls.
  const loads = [app.refreshChats()]
  desktop.host.chats = [chatInfo("z"), chatInfo("c")]
  loads.push(app.refreshChats(), app.refreshChats(), app.refreshChats())
  // The race ends with the earliest of the four promises. The new list must be there even then, so
  // the first caller also waits for the second load.
  await Promise.race(loads)
  expect(desktop.calls("getChatOverview").length - before).toBe(2)
  expect(app.chats.map(({ sessionID }) => sessionID)).toEqual(["z", "c"])
})

test("a failing overview is shown once and retried after 1, 2, 5 and then every 10 seconds, until the app ends", async () => {
  // Set before the app starts, so that its retry timers and the `Date.now()` of the attempts
  // follow the same clock.
  vi.useFakeTimers()
  const attempts: number[] = []
  const start = Date.now()
  const getChatOverview = () => {
    attempts.push((Date.now() - start) / 1000)
    throw new Error("Нет ответа")
  }
  const app = await startApp(createDesktop({}, { getChatOverview }))
  await vi.advanceTimersByTimeAsync(3000)
  // Attempts were made at 0, 1 and 3 seconds by now, yet there is one toast, and the list no
  // longer counts as loading.
  expect([shownToasts(), app.chatsLoading]).toEqual([["Нет ответа"], false])
  await vi.advanceTimersByTimeAsync(25_000)
  app.destroy()
  await vi.advanceTimersByTimeAsync(60_000)
  // The gaps are 1, 2, 5, 10 and 10 seconds. The two advances before `destroy` add up to 28, so
  // the sixth attempt is just included; the minute after it adds none.
  expect(attempts).toEqual([0, 1, 3, 8, 18, 28])
})

test("a second initialize leaves the open chat alone, and destroy gives the streams up", async () => {
  const desktop = shop()
  const app = await startApp(desktop, { open: "a" })
  await app.initialize()
  // One call for both initializations: the second neither connects again nor resets the open chat.
  expect([app.sessionID, desktop.calls("ensureServerReady").length]).toEqual(["a", 1])
  app.destroy()
  await answered()
  expect(desktop.calls("unsubscribeEvents")).toEqual([[workspace]])
})

test("an opened chat brings its project, model and agent", async () => {
  const desktop = shop()
  const app = await startApp(desktop)
  const model = { id: "test-model", providerID: "other" }
  // The chat joins the host after the app has started, with a project, agent and provider that
  // differ from the current ones. The prompt sent below shows whether all of them were taken over.
  desktop.host.chats.push(chatInfo("late", { directory: "/blog", agentID: "plan", model }))
  await app.openChat({ workspace: blog, sessionID: "late" })
  app.prompt = "Привет"
  await app.submit()
  expect([app.selectedProjectWorkspace, app.selectedProjectName]).toEqual([blog, "blog"])
  expect(desktop.calls("sendPrompt")).toMatchObject([
    [{ workspace: blog, sessionID: "late", agentID: "plan", providerID: "other" }],
  ])
  expect(desktop.calls("setActiveChatSession")).toEqual([[{ workspace: blog, sessionID: "late" }]])
})

test("the host hears when the user opens an SSH project or a chat of it, also again", async () => {
  const remote = { kind: "ssh", workspaceID: "w" } as const
  const project = { ...chatProject("/srv"), workspace: remote }
  const desktop = createDesktop({ projects: [project], chats: [chatInfo("a", { workspace: remote })] })
  const app = await startApp(desktop)
  // Listing an SSH project at the start must not open it; that takes an act of the user.
  expect(desktop.calls("openSshWorkspace")).toEqual([])
  await app.selectProject(remote)
  await app.selectProject(remote)
  await app.openChat({ workspace: remote, sessionID: "a" })
  // Two selections and one opened chat make three calls. Selecting the project that is already
  // selected still tells the host.
  expect(desktop.calls("openSshWorkspace")).toEqual([["w"], ["w"], ["w"]])
})

test("a removed project closes its chat, stays away, and is back when added again", async () => {
  const desktop = shop()
  const app = await startApp(desktop, { open: "a" })
  app.pinProject(workspace)
  expect(app.projects).toMatchObject([{ pinned: true }, { pinned: false }])
  await app.removeProject(workspace)
  // The open chat belonged to the removed project, so the session and the directory are emptied
  // along with it.
  expect([app.projects.length, app.sessionID, app.directory, app.projectHidden(workspace)]).toEqual([1, "", "", true])

  desktop.script({ selectDirectory: () => workspace.directory })
  await app.addProject()
  // Adding the same folder lifts the hiding, but the pin set before the removal does not return.
  expect([app.projects, app.workspace]).toMatchObject([[{ pinned: false }, {}], workspace])
})

test("a chat is deleted only when the server confirms it", async () => {
  const desktop = shop()
  const app = await startApp(desktop, { open: "a" })
  const { chat } = desktop.agent("a")
  app.pinChat(chat)
  // With the agent at work, the prompt submitted next stays in the queue, which gives the deletion
  // something unsent to lose.
  desktop.agent("a").start()
  app.prompt = "Потом"
  await app.submit()
  desktop.script({ deleteChat: () => false })
  await expect(app.deleteChat(chat)).rejects.toThrow("Сервер не подтвердил удаление чата")
  // An answer of `false` is treated like a failure: the open chat, its pin and its queued prompt
  // are all kept.
  expect([app.sessionID, app.chats[0]?.pinned, app.hasUnsentPrompts]).toEqual(["a", true, true])

  desktop.script(desktop.standard)
  await app.deleteChat(chat)
  expect([app.sessionID, app.chats, app.hasUnsentPrompts]).toMatchObject(["", [{ sessionID: "b" }], false])
})

test("deleting all data clears the pins only when it succeeds", async () => {
  const desktop = shop()
  const app = await startApp(desktop, { open: "a" })
  app.pinChat(desktop.agent("b").chat)
  // The host now has only `b`, as if `a` had been deleted before the failure. The app must follow
  // the host even though the call rejects, while the pin of `b` stays.
  desktop.host.chats = [chatInfo("b")]
  desktop.script({ deleteIdleChats: failWith("Сбой") })
  await expect(app.deleteAllData()).rejects.toThrow("Сбой")
  expect([app.sessionID, app.chats]).toMatchObject(["", [{ pinned: true }]])

  desktop.script({ deleteIdleChats: () => ({ deleted: 0, retained: 1 }) })
  // A retained chat still makes this a success, so `b` remains in the list and loses its pin.
  expect(await app.deleteAllData()).toEqual({ deleted: 0, retained: 1 })
  expect(app.chats).toMatchObject([{ pinned: false }])
})

test("worktrees are made and removed only while no agent works there", async () => {
  const desktop = shop()
  const tree = localWorkspace("/trees/fix")
  desktop.script({
    createGitWorktree: ({ name }) => ({ name, directory: tree.directory, workspace: tree }),
    removeGitWorktree: () => true,
  })
  const app = await startApp(desktop)
  // No chat is open here, so it is a background run that blocks all three operations.
  desktop.agent("b").start()
  await expect(app.createGitWorktree("fix")).rejects.toThrow("Нельзя создать рабочую папку во время выполнения")
  await expect(app.resetGitWorktree(workspace)).rejects.toThrow("Нельзя сбросить рабочую папку во время выполнения")
  await expect(app.removeGitWorktree(workspace)).rejects.toThrow("Нельзя удалить рабочую папку во время выполнения")

  desktop.agent("b").finish()
  await app.createGitWorktree("fix")
  // The chat area moves into the new worktree, while the selected project remains the one it was
  // made from.
  expect([app.workspace, app.selectedProjectWorkspace]).toEqual([tree, workspace])
  await app.removeGitWorktree(tree)
  expect(app.removedGitWorktree).toEqual({ workspace: tree, revision: 2 })
})

test("a background chat runs until it settles, and only a good answer is celebrated", async () => {
  const desktop = shop()
  const app = await startApp(desktop)
  const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue()
  for (const id of ["a", "b"]) desktop.agent(id).start()
  // An idle status alone does not end a run. Both chats still count as running until `finish`
  // settles them.
  desktop.agent("a").push({ type: "session-status", status: "idle" })
  expect(app.runningChatIDs).toEqual(["a", "b"])
  desktop.agent("a").finish()
  desktop.agent("b").finish({ message: "Сбой" })
  // Two runs ended and one sound was played, since `b` ended with a failure.
  expect([app.runningChatIDs, play.mock.calls.length]).toEqual([[], 1])

  // Stopped at once, a prompt leaves the answer of the turn before it.
  desktop.agent("a").start()
  // This settled history ends with the user's message. An older answer stands before it, and that
  // one must not be celebrated again, so the count below stays at 1.
  const messages = [...desktop.host.histories.a!, userMessage("msg_stopped", "Ещё")]
  desktop.agent("a").push({ type: "session-settled", messages })
  expect([app.runningChatIDs, play.mock.calls.length]).toEqual([[], 1])
})

test("a chat in the panel is celebrated once", async () => {
  const { chat, desktop, submit } = await openChatSession()
  // The chat session and the app share one desktop, so both hear the same settlement. One sound in
  // total shows that they do not each play it.
  await startApp(desktop)
  const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue()
  await submit("Начни")
  desktop.agent("a").start()
  desktop.agent("a").finish()
  await answered()
  expect([chat.running, play.mock.calls.length]).toEqual([false, 1])
})

test("each failure in a chat that is not shown names that chat; a stop and a sub-agent's failure are none", async () => {
  const desktop = shop()
  desktop.host.chats.push(chatInfo("other", { directory: "/blog" }))
  const app = await startApp(desktop, { open: "a" })
  for (const id of ["a", "b", "other"]) {
    desktop.agent(id).start()
    desktop.agent(id).finish({ message: "Сбой" })
  }
  // The open chat's failure is shown bare, the others with the chat's title, whichever project
  // they belong to.
  expect(shownToasts()).toEqual(["Сбой", "Чат «Чат b»: Сбой", "Чат «Чат other»: Сбой"])

  desktop.agent("b").push({ type: "error", message: "Aborted", kind: "stop" })
  desktop.agent("child").push({ type: "error", message: "Сбой" })
  // Once `b` is open, its next failure loses the prefix. The stop and the sub-agent's failure
  // before it added no toast.
  await app.openChat(desktop.agent("b").chat)
  desktop.agent("b").push({ type: "error", message: "Другой сбой" })
  expect(shownToasts()).toEqual(["Сбой", "Чат «Чат b»: Сбой", "Чат «Чат other»: Сбой", "Другой сбой"])
})

test("an unlisted busy chat counts as running unless it is a sub-agent's, also when the lookup fails at first", async () => {
  const desktop = shop()
  const app = await startApp(desktop)
  vi.useFakeTimers()
  desktop.host.parents.child = "a"
  // While the parent cannot be looked up, neither chat may be counted, because `child` would
  // otherwise pass for a chat of its own.
  desktop.script({ getChatParentID: failWith("Сбой") })
  for (const id of ["child", "new"]) desktop.agent(id).start()
  await vi.advanceTimersByTimeAsync(1500)
  expect(app.runningChatIDs).toEqual([])
  desktop.script(desktop.standard)
  // The lookup is tried again without a new event. Now `child` turns out to have a parent and
  // stays out, and `new` is counted.
  await vi.advanceTimersByTimeAsync(1000)
  expect(app.runningChatIDs).toEqual(["new"])
})

test("run statuses that a settlement overtook are dropped", async () => {
  const desktop = shop()
  desktop.host.statuses.a = "busy"
  const app = await startApp(desktop)
  expect(app.runningChatIDs).toEqual(["a"])
  // The status request stays unanswered while the refresh itself completes, so its reply can
  // arrive after the run has settled.
  const release = desktop.hold("listRunStatuses")
  await app.refreshChats()
  // This one is never released. A later overview therefore cannot complete and hide a stale status
  // that was wrongly applied.
  desktop.hold("getChatOverview")
  desktop.agent("a").finish()
  release()
  await answered()
  expect(app.runningChatIDs).toEqual([])
})
