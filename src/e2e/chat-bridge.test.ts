// Chats over the bridge: the real window, host and agent server, with a scripted model.
import { execFileSync } from "node:child_process"
import { existsSync, readFileSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { type Files, repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest"
import type { PromptRequest } from "../bridge/records/chat.ts"
import type { LocalWorkspace, SessionRef } from "../bridge/records/workspace.ts"
import { type RunEvents, recordRunEvents, wordFor } from "./testing/run-events.ts"
import { gate, type SignedInApp, type Step, startSignedIn } from "./testing/signed-in.ts"

/**
 * One app serves the whole file. The tests keep apart by opening a project of their own and by
 * starting with an empty record of events.
 */
let running: SignedInApp
let events: RunEvents

beforeAll(async () => {
  running = await startSignedIn({ blankPage: true })
  events = await recordRunEvents(running.app)
})
// `running` is still unset if the start failed; without the `?.` a second error would join the
// first.
afterAll(() => running?.close())
beforeEach(() => events.clear())

/**
 * The default is evaluated at each call, so a test that names no directory gets a fresh
 * repository. The subscription is awaited before the return, so a prompt sent afterwards has its
 * events recorded from the start.
 */
async function open(directory: string = repository({ "a.txt": "первый\n" }).path) {
  const workspace: LocalWorkspace = { kind: "local", directory }
  await events.subscribe(workspace)
  return {
    workspace,
    path: (name: string) => join(directory, name),
    has: (name: string) => existsSync(join(directory, name)),
    text: (name: string) => readFileSync(join(directory, name), "utf8"),
    write: (files: Files) => writeFiles(directory, files),
  }
}

/** Sends a prompt, to which the model gives these replies one after another. */
async function send(fields: Partial<PromptRequest> & { workspace: LocalWorkspace }, ...replies: Step[][]) {
  // The replies are queued before the prompt goes out, as the model may be asked at once. `fields`
  // is spread last in the request, so a test can replace the prompt or the model, or add a session
  // to continue.
  for (const steps of replies) running.endpoint.reply(steps)
  const messageID = MessageID.ascending()
  const request = { messageID, prompt: "Привет", providerID: "zodezidez", modelID: "small-model", ...fields }
  const { sessionID } = await running.bridge.sendPrompt(request)
  return { workspace: fields.workspace, sessionID, messageID }
}

/**
 * Waits for idle first, although the settled event comes before it. That works because `until`
 * also finds events that are already recorded. For the same reason a second run in one chat needs
 * `events.clear()` before it, or the first run's events would end the wait.
 */
async function ended({ sessionID }: SessionRef) {
  await events.until("session-status", { sessionID, status: "idle" })
  return (await events.until("session-settled", { sessionID })).messages
}

/**
 * Runs `meanwhile` after the request has arrived and before it is answered, which is the time to
 * check that nothing has happened yet. It returns the session that asked, which for a subagent is
 * the child and not the chat that was prompted.
 */
async function allow(workspace: LocalWorkspace, permission: string, meanwhile: () => unknown) {
  const { sessionID, request } = await events.until("permission-asked", {
    request: expect.objectContaining({ permission }),
  })
  await meanwhile()
  await running.bridge.replyToPermission({ workspace, sessionID, requestID: request.id, reply: { reply: "once" } })
  return sessionID
}

/**
 * Each of these arrays is one reply of the model. A reply that calls a tool is followed by another
 * request once the tool has finished, so a script needs a closing `done` for the chat and one more
 * for a subagent.
 */
const done: Step[] = [{ text: "Готово" }]
const bash = (command: string): Step[] => [{ tool: "bash", input: { command, description: "Команда" } }]
const write = (filePath: string): Step[] => [{ tool: "write", input: { filePath, content: "агент\n" } }]
const task = (agent: string): Step[] => [
  { tool: "task", input: { description: "Шаг", prompt: "Сделай", subagent_type: agent } },
]

describe("a prompt", () => {
  it("in a new chat streams its answer, settles, and only then is idle", async () => {
    const { workspace } = await open()
    const chat = await send({ workspace, clientRunID: "run" }, [{ text: "Здрав" }, { text: "ствуй" }, { text: "те" }])
    expect((await ended(chat)).map(({ text }) => text)).toEqual(["Привет", "Здравствуйте"])

    const seen = await events.ofChat(chat.sessionID)
    expect(seen[0]).toMatchObject({ type: "assistant-start", clientRunID: "run" })
    // Other events add an empty string, so the joined text shows that the three pieces came once
    // each and in order.
    expect(seen.map((event) => (event.type === "assistant-delta" ? event.delta : "")).join("")).toBe("Здравствуйте")
    expect(seen.map(wordFor).filter((word) => /settle|idle/.test(word))).toEqual(["session-settled", "idle"])

    const { chats, projects } = await running.bridge.getChatOverview()
    expect(chats).toContainEqual(expect.objectContaining({ workspace, sessionID: chat.sessionID, time: "сейчас" }))
    expect(projects).toContainEqual(expect.objectContaining({ workspace }))
  })

  it("tells how much of the model's context it has used", async () => {
    const chat = await send({ workspace: (await open()).workspace }, done)
    await ended(chat)
    const usage = { used: 10, size: 32_000 }
    expect(await running.bridge.getChatContextUsage(chat)).toMatchObject(usage)
    await events.until("context-usage", { sessionID: chat.sessionID, ...usage })
  })

  it("of blanks is refused, and one for an unknown model fails and settles", async () => {
    const { workspace } = await open()
    // The refusal comes as a rejected call, before there is a session to wait for. An unknown
    // model is different: the call succeeds, and the failure is told in the chat as a notice.
    await expect(send({ workspace, prompt: "  " })).rejects.toThrow("Сообщение пустое")
    const chat = await send({ workspace, modelID: "no-such-model" })
    const reason = { type: "notice", text: expect.stringContaining("no-such-model") }
    expect(await ended(chat)).toMatchObject([{ role: "user" }, { role: "assistant", blocks: [reason] }])
    const words = (await events.ofChat(chat.sessionID)).map(wordFor)
    expect(words.filter((word) => word === "error")).toHaveLength(1)
    // The history is read again and again only after this event.
    expect(words).not.toContain("session-settlement-failed")
  })

  it("notifies when it ends behind another chat, and not when it was stopped", async () => {
    const { app, bridge } = running
    const { workspace } = await open()
    await app.setFocused(true)
    // The window has the focus but shows another chat, so a run that ends in this project ends out
    // of sight.
    await bridge.setActiveChatSession({ workspace, sessionID: "ses_other" })
    // The list of notifications outlives a test, so only those after this count are compared.
    const before = (await app.notifications()).length

    // Nobody opens this gate: the answer hangs after its first piece until `abortPrompt` ends it.
    // The piece that did arrive stays in the history, marked as failed.
    const stopped = await send({ workspace }, [{ text: "Нача" }, gate()])
    await events.until("assistant-delta", { sessionID: stopped.sessionID })
    expect(await bridge.abortPrompt(stopped)).toBe(true)
    expect((await ended(stopped)).at(-1)).toMatchObject({ text: "Нача", failed: true })

    await ended(await send({ workspace }, done))
    // Both runs have ended by now, and one notification is expected: the stopped run added none.
    expect((await app.notifications()).slice(before)).toEqual([
      { title: "Задача завершена", body: "Агент закончил работу" },
    ])
  })
})

describe("approval modes", () => {
  it("ask: a command waits for its reply, a subagent's too", async () => {
    const { workspace, has } = await open()
    // From here on the server holds the project's configuration without any mode.
    await running.bridge.listAgents(workspace)
    await running.bridge.setApprovalMode({ workspace, mode: "ask" })
    // The replies go to whoever asks the model next: the chat runs `touch own` and then starts the
    // subagent, the subagent runs `touch sub` and says it is done, and the last `done` is the
    // chat's.
    const chat = await send({ workspace }, bash("touch own"), task("general"), bash("touch sub"), done, done)
    await allow(workspace, "bash", () => expect(has("own")).toBe(false))
    await expect.poll(() => running.bridge.listPendingPermissions(workspace)).toMatchObject([{ permission: "task" }])
    // Clearing here drops the recorded request for `touch own`; otherwise the next wait for "bash"
    // would find that one again. It happens before the reply, while the subagent can't have asked
    // yet, so its request isn't lost.
    await allow(workspace, "task", events.clear)
    const child = await allow(workspace, "bash", () => expect(has("sub")).toBe(false))
    await ended(chat)
    expect([has("own"), has("sub")]).toEqual([true, true])
    expect(await running.bridge.listChildSessions(chat)).toEqual([child])
    // The link is checked from both ends: the chat lists the child, and the child names the chat
    // as its parent.
    expect(await running.bridge.getChatParentID({ workspace, sessionID: child })).toBe(chat.sessionID)
  })

  it("ask reaches a chat that exists, in a project that was opened through a link", async () => {
    // The workspace is known by the path of the link, while the files lie under another real path.
    // A mode stored under one and looked up under the other would not reach the chat.
    const link = join(temporaryFolder(), "link")
    symlinkSync(repository({ "a.txt": "" }).path, link)
    const { workspace, has } = await open(link)
    const chat = await send({ workspace }, done)
    await ended(chat)
    // Without this the `ended` below would be content with the idle and settled events of the
    // first run.
    await events.clear()
    await running.bridge.setApprovalMode({ workspace, mode: "ask" })
    await send({ workspace, sessionID: chat.sessionID }, bash("touch own"), done)
    await allow(workspace, "bash", () => expect(has("own")).toBe(false))
    // The second prompt went to the same session, so the first chat's reference serves to wait for
    // it.
    await ended(chat)
  })

  it("full: what the server still asks never reaches the page", async () => {
    // The project's own file makes the subagent ask before a command, so a request does arise even
    // in the full mode.
    const asking = { agent: { general: { permission: { bash: "ask" } } } }
    const { workspace, has } = await open(repository({ "zodezidez.json": JSON.stringify(asking) }).path)
    await running.bridge.listAgents(workspace)
    await running.bridge.setApprovalMode({ workspace, mode: "full" })
    await ended(await send({ workspace }, task("general"), bash("touch sub"), done, done))
    // The events of all chats are looked at, as the request belongs to the subagent's session. Its
    // being resolved proves that there was one; its absence as a question proves that the page
    // wasn't bothered.
    const words = (await events.all()).map(wordFor)
    expect([has("sub"), words.includes("permission-resolved"), words.includes("permission-asked")]).toEqual([
      true,
      true,
      false,
    ])
  })

  it("plan can't write a file in the default mode", async () => {
    const { workspace, path, has } = await open()
    // No mode is set here, so the refusal comes from the agent and not from a choice of the user.
    // The model then gets its second reply, and the run ends as usual.
    const messages = await ended(await send({ workspace, agentID: "plan" }, write(path("new.txt")), done))
    expect(messages[1]!.blocks).toMatchObject([{ name: "write", status: "error" }])
    expect(has("new.txt")).toBe(false)
  })

  it("a change keeps the file's comments, and the chats' order and times", async () => {
    // The comment and the trailing comma are not valid JSON. Parsing the file and writing it out
    // again would lose the comment, so the new key has to be put into the text as it stands.
    const config = '{\n  // Моё имя\n  "username": "я",\n}\n'
    const { workspace, text } = await open(repository({ "zodezidez.jsonc": config }).path)
    for (const title of ["Первый", "Второй"]) await ended(await send({ workspace, title }, done))
    const before = await running.bridge.listChats(workspace)
    await running.bridge.setApprovalMode({ workspace, mode: "ask" })
    expect(await running.bridge.getApprovalMode(workspace)).toBe("ask")
    expect(text("zodezidez.jsonc")).toContain('  // Моё имя\n  "username": "я",\n  "permission"')
    expect((await running.bridge.listChats(workspace)).map(({ title }) => title)).toEqual(["Второй", "Первый"])
    // The list is newest first, so index 1 is "Первый". The whole record is compared, which shows
    // that the change of mode didn't touch its time.
    expect((await running.bridge.listChats(workspace))[1]).toEqual(before[1])
  })
})

describe("a revert", () => {
  // The run has to end before its turn is taken back. `toEqual` admits no further defined field,
  // so a warning about files left behind would fail here; the history must then name the same
  // message as the point of the revert.
  async function revert(chat: SessionRef & { messageID: string }) {
    await ended(chat)
    const reverted = { revertMessageID: chat.messageID }
    expect(await running.bridge.revertChatMessage(chat)).toEqual(reverted)
    expect(await running.bridge.listMessages(chat)).toMatchObject(reverted)
  }

  it("brings a deleted file back for good, also one that the agent wrote anew", async () => {
    // The second name has a space and Cyrillic letters, which Git quotes in its plain output, so
    // this also covers the reading of such paths.
    const { workspace, path, text } = await open(repository({ "a.txt": "первый\n", "мой файл.txt": "второй\n" }).path)
    await revert(await send({ workspace }, bash("rm a.txt 'мой файл.txt'"), write(path("мой файл.txt")), done))
    expect([text("a.txt"), text("мой файл.txt")]).toEqual(["первый\n", "второй\n"])
  })

  it("spares what the user did while the agent waited", async () => {
    const project = await open()
    const { workspace, path, has, text } = project
    await running.bridge.setApprovalMode({ workspace, mode: "ask" })
    const chat = await send({ workspace }, write(path("agent.txt")), done)
    // The user's files are written while the agent's write waits for consent, so they change in
    // the middle of the run. The revert may remove `agent.txt`, but must keep the new file and the
    // edit of a file that was there before.
    await allow(workspace, "edit", () => project.write({ "mine.txt": "моё\n", "a.txt": "правка\n" }))
    // Makes sure that the agent's file was really written; otherwise its absence after the revert
    // would prove nothing.
    await expect.poll(() => has("agent.txt")).toBe(true)
    await revert(chat)
    expect([has("agent.txt"), text("mine.txt"), text("a.txt")]).toEqual([false, "моё\n", "правка\n"])
  })

  it("names a file that the agent wrote over outside Git, and no other", async () => {
    const { workspace, path, text } = await open(temporaryFolder({ "known.txt": "моё\n" }))
    const filePath = path("known.txt")
    const chat = await send(
      { workspace },
      [{ tool: "read", input: { filePath } }],
      write(filePath),
      write(path("new")),
      done,
    )
    await ended(chat)
    // Taken before the revert, to show that a file named in the warning is left exactly as the
    // agent wrote it.
    const written = text("known.txt")
    expect(await running.bridge.revertChatMessage(chat)).toEqual({
      revertMessageID: chat.messageID,
      warning: "Чат откачен, но в этих файлах могли остаться изменения модели: known.txt.",
    })
    expect(text("known.txt")).toBe(written)
  })

  it("outside Git restores a CR LF file byte for byte, and removes a written one", async () => {
    // Three things are easily lost here: the byte order mark, the CR LF endings, and the missing
    // line break at the end. Reading as UTF-8 keeps the mark as a character, so the comparison
    // covers it too.
    const original = "\uFEFFодин\r\nдва\r\nтри"
    const { workspace, path, has, text } = await open(temporaryFolder({ "crlf.txt": original }))
    const filePath = path("crlf.txt")
    const edit = [{ tool: "edit", input: { filePath, oldString: "два", newString: "2\n22" } }]
    const chat = await send({ workspace }, [{ tool: "read", input: { filePath } }], edit, write(path("new.txt")), done)
    await ended(chat)
    // The edit put in a bare line feed, "2\n22", and the file holds "2\r\n22": the new text takes
    // on the file's line endings.
    expect([text("crlf.txt"), has("new.txt")]).toEqual(["\uFEFFодин\r\n2\r\n22\r\nтри", true])
    await revert(chat)
    expect([text("crlf.txt"), has("new.txt")]).toEqual([original, false])
  })
})

it("a server that is killed in mid-answer comes back with the history", async () => {
  const { workspace } = await open()
  // The gate stays shut, so the answer is certain to be unfinished when the server dies.
  const chat = await send({ workspace, prompt: "Первый" }, [{ text: "Нача" }, gate()])
  await events.until("assistant-delta", { sessionID: chat.sessionID })
  // Looks only among the host's direct children. `pgrep` fails when it finds none, and two matches
  // would give two lines, which `Number` turns into NaN; so the test needs exactly one such
  // process.
  const pid = execFileSync("pgrep", ["-P", String(running.app.host.process.pid), "-f", "sidecar.js"])
  process.kill(Number(pid), "SIGKILL")
  await events.until("server", { status: "unavailable" })

  // Drops what was recorded of the first run and subscribes again, so that the wait at the end
  // sees only events of the second prompt.
  await events.clear()
  await events.subscribe(workspace)
  expect((await running.bridge.listMessages(chat)).messages[0]).toMatchObject({ text: "Первый" })
  const next = await send({ workspace, sessionID: chat.sessionID, prompt: "Второй" }, done)
  // Only the last two messages are compared, as the cut-off answer may still stand before them.
  expect((await ended(next)).slice(-2).map(({ text }) => text)).toEqual(["Второй", "Готово"])
})
