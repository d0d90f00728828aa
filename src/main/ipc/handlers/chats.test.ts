/*
 * Drives the chat channels from a page's side against a scripted agent server, with real project
 * folders on disk. Each test starts a host with `startChatHost`, sets the server's answers in
 * `server.routes`, sends requests through `page`, and then checks the answers, the events sent to
 * the page and the requests that the server has seen. The tests cover validation, prompts and
 * their stops, lists, approval rules, reverts and SSH projects. Where order matters, a test holds
 * back an answer or waits for an event instead of sleeping.
 */
import { existsSync, readdirSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { describe, expect, it } from "vitest"
import type { ChatOverview } from "../../../bridge/records/chat.ts"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import { frame, type ScriptedAnswer, type ScriptedRequest } from "../../chat/testing/scripted-server.ts"
import { localFileSteps } from "../../config-files/file-steps.ts"
import { startChatHost } from "../../testing/chat.ts"

/**
 * The least that a valid prompt needs. Tests spread it and override the field that they are about.
 */
const prompt = { messageID: "msg_1", prompt: "Привет", modelID: "m", providerID: "p" }
/**
 * Each of these strings is both the key under which an answer is scripted and the one by which
 * `server.asked` finds the requests.
 */
const PROMPT = "POST /session/ses_1/prompt_async"
const ABORT = "POST /session/ses_1/abort"
const SESSIONS = "GET /experimental/session"

describe("a request is refused before any server is asked", () => {
  // Some rows are wrong in two ways, which fixes the order of the checks: a bad message ID is
  // reported before the missing workspace, and a missing folder before the empty model.
  it.each([
    ["agent:send", { ...prompt, prompt: " \n" }, "Сообщение пустое"],
    ["agent:send", { ...prompt, messageID: "1", workspace: null }, "Некорректный идентификатор сообщения"],
    ["agent:send", { ...prompt, modelID: "", workspace: { kind: "local", directory: "/no/such" } }, "Папка этого чата"],
    ["agent:send", { ...prompt, modelID: " " }, "Выберите модель"],
    ["chat:summarize", {}, "Выберите модель"],
    ["chat:revert", { messageID: " " }, "Идентификатор сообщения не указан"],
    ["chat:rename", {}, "Название чата не указано"],
    ["agent:set-approval-mode", { mode: "custom" }, "Неверный режим подтверждений"],
    ["agent:answer-question", { requestID: "q", answers: ["a"] }, "Неверный ответ на вопрос"],
    ["agent:reject-question", {}, "Неверный запрос отмены вопроса"],
    ["agent:reply-permission", { requestID: "p", reply: "once" }, "Неверный ответ на запрос разрешения"],
    ["notifications:set-system-enabled", {}, "Некорректная настройка системных уведомлений"],
  ])("%s with %j", async (channel, fields, message) => {
    const { page, chat, server } = await startChatHost()
    // `fields` are spread last so that they win over the valid chat. The expected text need only
    // be a part of the message.
    await expect(page.request(channel, { ...chat, ...fields })).rejects.toThrow(message)
    // The error alone would not show this: the log of requests must be empty, so nothing was sent
    // before the refusal.
    expect(server.requests).toEqual([])
  })
})

describe("a prompt", () => {
  it("makes its chat under the project's mode, and carries documents and attachments", async () => {
    const { page, workspace, server, all } = await startChatHost()
    server.routes["POST /session"] = { body: { id: "ses_1" } }
    server.routes[PROMPT] = { status: 204 }
    const path = ".zodezidez/documents/12345678-1234-1234-1234-123456789abc-план.pdf"
    const request = {
      ...{ ...prompt, workspace, title: `${"я".repeat(100)}\nвторая`, reasoningEffort: "high", clientRunID: "run" },
      attachments: [{ name: "a.png", mime: "image/png", dataUrl: "data:image/png;base64,AAAA", size: 3 }],
      stagedDocuments: [{ name: "план.pdf", path }],
    }
    expect(await page.request("agent:send", request)).toEqual({ sessionID: "ses_1" })
    const [{ body }] = server.asked("POST /session") as [ScriptedRequest]
    // The title's 100 letters are cut to 80. Of the permission rules just the number is pinned, so
    // one more or one fewer fails here without saying which.
    expect(body).toEqual({ title: "я".repeat(80), permission: expect.objectContaining({ length: 22 }) })
    // The page started the run before the chat had an ID, so this event ties its `clientRunID` to
    // the session that the server has made.
    expect(all("assistant-start")[0]).toEqual({
      type: "assistant-start",
      workspace,
      sessionID: "ses_1",
      clientRunID: "run",
    })
    // The documents become a synthetic text that lists their paths, placed between the user's text
    // and the attachments. The reasoning effort travels as `variant`.
    expect(server.asked(PROMPT)[0]!.body).toEqual({
      messageID: "msg_1",
      model: { providerID: "p", modelID: "m" },
      variant: "high",
      parts: [
        { type: "text", text: "Привет" },
        { type: "text", text: expect.stringContaining(`проект:\n- "${path}"\n\n`), synthetic: true },
        { type: "file", url: "data:image/png;base64,AAAA", mime: "image/png", filename: "a.png" },
      ],
    })
  })

  it.each([
    ["signs out when the account service refuses the token too", true, ""],
    ["signs nobody out otherwise", false, "token"],
  ])("answered by 401 %s", async (_, isRefused, token) => {
    const { page, chat, server, state, account } = await startChatHost()
    server.routes[PROMPT] = { status: 401, body: { data: { message: "Нет" } } }
    // The agent server answers 401 in both cases. What differs is whether the account service
    // refuses the token too, so the server's word alone does not end the sign-in.
    account.isRefused = isRefused
    await expect(page.request("agent:send", { ...prompt, ...chat })).rejects.toThrow("Нет")
    expect(state.token).toBe(token)
  })
})

describe("a stop that comes while its run is being started", () => {
  const run = { clientRunID: "run" }

  /** Stops a new chat's run while the server thinks about one request. */
  async function stopDuring(route: string, answer: ScriptedAnswer) {
    const { page, workspace, server } = await startChatHost()
    // Holds the answer of one route open, so that the stop is certain to arrive while that request
    // is under way.
    const answering = Promise.withResolvers<ScriptedAnswer>()
    Object.assign(server.routes, { "POST /session": { body: { id: "ses_1" } }, [PROMPT]: { status: 204 } })
    // `route` comes last, so the held answer replaces the ordinary one set for the same key.
    Object.assign(server.routes, { [ABORT]: { body: true }, [route]: () => answering.promise })
    const sent = page.request("agent:send", { ...prompt, ...run, workspace })
    // Without this wait the stop could overtake the start, and the test would no longer be about
    // the chosen request.
    await expect.poll(() => server.asked(route)).toHaveLength(1)
    // While the chat is still being made there is no session to name, so `clientRunID` is what
    // identifies the run.
    const stopped = page.request("agent:abort", { ...run, workspace, sessionID: "" })
    // With the prompt under way, the stop has to finish although the prompt is still unanswered.
    // If it waited for that answer, the test would hang here.
    if (route === PROMPT) await stopped
    answering.resolve(answer)
    // Settled together, so that a send which rejects is returned as a result and does not end the
    // helper.
    return { server, answers: await Promise.allSettled([sent, stopped]) }
  }

  it("has the prompt stored and nothing begun, before the prompt is posted", async () => {
    const { server, answers } = await stopDuring("POST /session", { body: { id: "ses_1" } })
    expect(answers).toMatchObject([{ value: { sessionID: "ses_1", isStopped: true } }, { value: true }])
    // The prompt is still posted, so that the user's message is kept, but with `noReply`. As no
    // reply has begun, there is nothing to abort on the server.
    expect([server.asked(PROMPT), server.asked(ABORT)]).toMatchObject([[{ body: { noReply: true } }], []])
  })

  it("names the run to the server, from then on", async () => {
    const { server, answers } = await stopDuring(PROMPT, { status: 204 })
    expect(answers).toEqual([{ sessionID: "ses_1" }, true].map((value) => ({ status: "fulfilled", value })))
    // The prompt and the abort carry the same run in their query, so the server can tell which run
    // the abort means.
    for (const route of [PROMPT, ABORT]) expect(server.asked(route)).toMatchObject([{ query: { run: "run" } }])
  })

  it("does not wait for a server", async () => {
    const workspace = { kind: "ssh", workspaceID: "w" }
    // The server's promise does not settle, as with a connection that hangs. The send and the stop
    // can finish only if the stop itself ends the wait.
    const { page } = await startChatHost({
      workspace: async () => ({ ...workspace, directory: "/p", remotePath: "/p" }) as unknown as SshWorkspaceView,
      fileSteps: async () => localFileSteps,
      server: () => new Promise(() => {}),
    })
    const sent = page.request("agent:send", { ...prompt, ...run, workspace })
    const stopped = page.request("agent:abort", { ...run, workspace, sessionID: "" })
    const answers = await Promise.allSettled([sent, stopped])
    // The send rejects because it was aborted, while the stop counts as successful even though no
    // server ever came.
    expect(answers).toMatchObject([{ reason: { message: "Aborted" } }, { value: true }])
  })
})

describe("lists", () => {
  it("delete the idle chats of all pages, and end at a cursor that comes twice", async () => {
    const { page, workspace, server } = await startChatHost()
    // The first page holds "busy" and "unlisted", the second "idle" and "odd". Both name the
    // cursor "5", so a reader that followed it without remembering it would loop for ever.
    server.routes[SESSIONS] = ({ query }) => ({
      headers: { "x-next-cursor": "5" },
      body: (query.cursor ? ["idle", "odd"] : ["busy", "unlisted"]).map((id) => ({ id, directory: "/p" })),
    })
    // "unlisted" has no status at all and "odd" has one without a type. The first counts as idle,
    // the second does not.
    server.routes["GET /session/status"] = { body: { busy: { type: "busy" }, idle: { type: "idle" }, odd: {} } }
    server.routes["DELETE /session/idle"] = server.routes["DELETE /session/unlisted"] = { body: true }
    // Deleted are "idle" and "unlisted"; "busy" and "odd" are kept, since a status that cannot be
    // read is no proof that a chat is idle.
    expect(await page.request("chats:delete-idle", workspace)).toEqual({ deleted: 2, retained: 2 })
    // Chats without a readable status are left out of the answer, not reported as idle.
    expect(await page.request("agent:statuses", workspace)).toEqual({ busy: "busy", idle: "idle" })
  })

  it("read one more message when a page begins with a summary, and say where the chat was taken back to", async () => {
    const { page, chat, server } = await startChatHost()
    server.routes["GET /session/ses_1"] = { body: { id: "ses_1", revert: { messageID: "msg_2" } } }
    // A summary belongs to the request before it, by `parentID`. A page that begins with the
    // summary alone lacks that request, so the two cannot be shown as one message.
    const request = { info: { id: "msg_1", role: "user" }, parts: [{ id: "prt_1", type: "compaction" }] }
    const summary = { info: { id: "msg_2", role: "assistant", summary: true, parentID: "msg_1", finish: "stop" } }
    // The cursor repeats the query it answers, which lets the test see which of the reads the
    // page's cursor was taken from.
    server.routes["GET /session/ses_1/message"] = ({ query }) => ({
      headers: { "x-next-cursor": `after ${query.limit} before ${query.before}` },
      body: query.limit === "51" ? [request, summary] : [summary],
    })
    // The request and its summary become one message with a completed block. The cursor comes from
    // the read with 51 messages and keeps the original `before`, so the next page neither repeats
    // nor skips the added message.
    expect(await page.request("chat:messages", { ...chat, before: "x" })).toMatchObject({
      messages: [{ id: "msg_1", blocks: [{ status: "completed" }] }],
      nextCursor: "after 51 before x",
      revertMessageID: "msg_2",
    })
  })
})

describe("a project's rules", () => {
  // These rules are read as the mode "full", which the first expectation below confirms.
  const FULL = { "*": "allow", task: "allow", todowrite: "allow" }

  async function project(permission: object) {
    const host = await startChatHost()
    const { page, server, workspace } = host
    server.routes["POST /session"] = { body: { id: "ses_1" } }
    server.routes[PROMPT] = { status: 204 }
    server.routes[SESSIONS] = { body: [] }
    // Replaces the whole file, as an edit outside the app would; no channel is told of it.
    const write = (text: string) => writeFileSync(join(workspace.directory, "zodezidez.json"), text)
    write(JSON.stringify({ permission }))
    return {
      ...{ ...host, write },
      mode: () => page.request("agent:approval-mode", workspace),
      /** The rules of a new chat about commands. */
      async bashRules() {
        // No `sessionID` is given, so every call makes a new chat, and the last `POST /session` is
        // the one it has caused.
        await page.request("agent:send", { ...prompt, workspace })
        const { permission } = server.asked("POST /session").at(-1)!.body as { permission?: { permission: string }[] }
        // Undefined means that the chat was made without any rules of the app, which differs from
        // an empty list.
        return permission?.filter((rule) => rule.permission === "bash")
      },
    }
  }

  it("count at once when they get stricter, and only by the user's choice when they get looser", async () => {
    const { page, workspace, write, mode, bashRules } = await project(FULL)
    expect(await mode()).toBe("full")
    write('{ "permission": { "*": "ask" } }')
    expect(await mode()).toBe("ask")
    // Both texts are looser than the "ask" that was read before: one allows some commands, the
    // other drops the rule. Neither may loosen the mode.
    for (const text of ['{ "permission": { "*": "ask", "bash": { "git *": "allow" } } }', "{}"]) {
      write(text)
      // Arrays must match in length, so this also shows that the "git *" rule from the file is not
      // handed to the new chat.
      expect([await mode(), await bashRules()]).toMatchObject(["ask", [{ pattern: "*", action: "ask" }]])
    }
    // The same loosening takes effect here, because it comes from the user through the channel and
    // not from the file.
    await page.request("agent:set-approval-mode", { workspace, mode: "full" })
    expect(await mode()).toBe("full")
  })

  it("of the user's own are the server's to know, until the files change", async () => {
    const { write, mode, bashRules } = await project({ bash: "ask" })
    // Rules that fit no preset give "custom", and the new chat gets none from the app, so the
    // server applies its own.
    expect([await mode(), await bashRules()]).toEqual(["custom", undefined])
    write('{ "permission": { "bash": "allow" } }')
    // The file now allows commands, but the earlier "ask" still holds and is sent with the chat.
    // The stricter "deny" below counts at once.
    expect(await bashRules()).toMatchObject([{ action: "ask" }])
    write('{ "permission": { "bash": "deny" } }')
    expect(await bashRules()).toMatchObject([{ action: "deny" }])
  })

  it("reach the chats that there are, by whichever way the project was opened, and before a prompt", async () => {
    const { page, workspace, write, mode, server, all, until, subscribe, deliver } = await project(FULL)
    const session = { id: "ses_1", directory: workspace.directory, permission: [] as object[] }
    server.routes[SESSIONS] = { body: [session] }
    server.routes["GET /session/ses_1"] = { body: session }
    server.routes["PATCH /session/ses_1"] = ({ body }) => {
      // The scripted server appends patched rules to those that the session has, so older ones
      // stay in the list.
      session.permission.push(...(body as typeof session).permission)
      return { body: session }
    }
    // The last rule for a permission decides, hence `findLast`: a search from the start would find
    // one that has since been overruled.
    const bash = () => session.permission.findLast((rule) => (rule as { permission: string }).permission === "bash")
    // The existing session has no rules yet, so they are patched in with this prompt. This is the
    // first of the three patches counted at the end.
    await page.request("agent:send", { ...prompt, workspace, sessionID: "ses_1" })
    expect(bash()).toMatchObject({ action: "allow" })

    // The stream must be open before the file event is delivered, since it is the event that makes
    // the app read the changed file.
    await subscribe()
    write('{ "permission": { "*": "ask" } }')
    await deliver(frame("file.watcher.updated", { file: join(workspace.directory, "zodezidez.json") }))
    await until("approval-mode-changed")
    expect([await mode(), bash()]).toMatchObject(["ask", { action: "ask" }])
    // The link is another path to the same folder. A mode set through it must reach the same
    // project and its chats, and not a second entry of its own.
    const link = { kind: "local", directory: join(temporaryFolder({}), "link") }
    symlinkSync(workspace.directory, link.directory)
    await page.request("agent:set-approval-mode", { workspace: link, mode: "full" })
    expect([await mode(), bash()]).toMatchObject(["full", { action: "allow" }])
    expect(all("approval-mode-changed")).toHaveLength(2)
    await page.request("agent:send", { ...prompt, workspace, sessionID: "ses_1" })
    // The patches are those of the first prompt, the changed file and the chosen mode. The last
    // prompt adds none, because the session already has the current rules.
    expect(server.asked("PATCH /session/ses_1")).toHaveLength(3)
  })

  it("are read before the agent goes on in a chat, or it could write them first", async () => {
    const { page, workspace, write, mode } = await project({ "*": "ask" })
    await page.request("agent:send", { ...prompt, workspace, sessionID: "ses_1" })
    // No mode was asked for before this edit, so the "ask" below must come from what was read when
    // the prompt was sent. Otherwise an agent could loosen the file before its first reading.
    write("{}")
    expect(await mode()).toBe("ask")
  })
})

it("a revert is the server's work, and names the files on which something may be left", async () => {
  const { page, server, chat } = await startChatHost()
  const { directory } = chat.workspace
  const parts = [
    { type: "file", id: "prt_1" },
    { type: "text", id: "prt_2", text: "Сделай" },
  ]
  server.routes["GET /session/ses_1/message/msg_1"] = { body: { info: { id: "msg_1" }, parts } }
  // A file inside the project is shown by its relative path and one outside by its full path. The
  // project folder itself stands for whatever commands may have changed, which cannot be listed by
  // name.
  const unrestored = [join(directory, "a.env"), "/elsewhere/b", directory]
  server.routes["POST /session/ses_1/revert"] = { body: { id: "ses_1", revert: { messageID: "msg_1", unrestored } } }
  expect(await page.request("chat:revert", { ...chat, messageID: "msg_1" })).toEqual({
    revertMessageID: "msg_1",
    warning:
      "Чат откачен, но в этих файлах могли остаться изменения модели: a.env, /elsewhere/b, все, которые меняли команды.",
  })
  const [{ body }] = server.asked("POST /session/ses_1/revert") as [ScriptedRequest]
  // The message begins with a file part, yet `partID` names the text part, so taking simply the
  // first part would fail here.
  expect(body).toEqual({ messageID: "msg_1", partID: "prt_2", records: true })

  // This failure has a tag and a list of files, from which the page's message is made; the
  // server's own "Failed" is not shown.
  server.routes["POST /session/ses_1/revert"] = {
    status: 500,
    body: { _tag: "SessionRevertError", message: "Failed", files: ["a.txt"] },
  }
  await expect(page.request("chat:revert", { ...chat, messageID: "msg_1" })).rejects.toThrow(
    "Не удалось записать файлы: a.txt. Откат отменён, чат и файлы не изменились.",
  )
})

describe("an SSH project", () => {
  /** Its path exists on this machine too; its own files lie in `remote`. */
  async function sshHost() {
    // The SSH project's path is a real local folder with a file in it, so any step that touched
    // this disk by mistake would succeed and leave a trace.
    const [directory, remote] = [temporaryFolder({ "a.txt": "local" }), temporaryFolder({})]
    const view = { workspaceID: "w", directory, remotePath: directory } as unknown as SshWorkspaceView
    // Moves a path from the shared directory into `remote`. Reads and replacements go through it,
    // so what they write shows up there and not under the local path.
    const there = (file: string) => file.replace(directory, remote)
    const host = await startChatHost({
      list: async () => [view],
      workspace: async () => view,
      fileSteps: async () => ({
        ...localFileSteps,
        read: (file) => localFileSteps.read(there(file)),
        replace: (file, text) => localFileSteps.replace(there(file), text),
      }),
    })
    // One scripted server answers for this machine and for the SSH project, so the overview has to
    // sort out by directory which chats belong to which.
    host.server.routes[SESSIONS] = {
      body: [
        { id: "ses_1", directory, project: { worktree: "/repo" } },
        { id: "ses_2", directory: "/repo", project: { worktree: "/repo" } },
        // Another folder of that project has been opened since, and has no commit yet.
        { id: "ses_3", directory: "/notes", project: { id: "global", worktree: "/repo" } },
      ],
    }
    host.server.routes["GET /path"] = { body: { directory } }
    return { ...host, directory, remote, workspace: { kind: "ssh", workspaceID: "w" } }
  }

  it("keeps its mode and its revert away from the local disk", async () => {
    const { page, server, workspace, directory, remote } = await sshHost()
    // The recorded tool call created "a.txt" with the very text that the local file has. A revert
    // done on this machine would take that file for the model's work and delete it.
    const written = {
      type: "tool",
      tool: "write",
      state: { input: { content: "local" }, metadata: { exists: false, filepath: `${directory}/a.txt` } },
    }
    server.routes["PATCH /session/ses_1"] = { body: { id: "ses_1" } }
    server.routes["GET /session/ses_1/message"] = { body: [{ info: { id: "msg_1" }, parts: [written] }] }
    server.routes["POST /session/ses_1/revert"] = { body: { id: "ses_1", revert: { messageID: "msg_1" } } }
    await page.request("agent:set-approval-mode", { workspace, mode: "full" })
    expect(await page.request("agent:approval-mode", workspace)).toBe("full")
    await page.request("chat:revert", { workspace, sessionID: "ses_1", messageID: "msg_1" })
    // One check for both: the revert has not removed "a.txt", and the change of mode has written
    // no settings file beside it.
    expect(readdirSync(directory)).toEqual(["a.txt"])
    // Shows that the mode was saved on the project's side, and was not merely kept in memory.
    expect(existsSync(join(remote, "zodezidez.json"))).toBe(true)
  })

  it("joins the overview without being waited for", async () => {
    const { page, server, workspace, directory, until } = await sshHost()
    // The root "/" is scripted as a project too, but does not appear among the expected ones.
    server.routes["GET /project"] = { body: [{ worktree: "/" }, { worktree: "/repo", name: "Имя" }] }
    const overview = () => page.request("chats:overview") as Promise<ChatOverview>
    // The first answer comes with the SSH project marked as loading. The session of the "global"
    // project is listed by its own folder, "/notes", not under "/repo".
    expect((await overview()).projects).toMatchObject([
      { name: "Имя", directory: "/repo", worktrees: [directory] },
      { name: "notes", directory: "/notes" },
      { workspace, overviewLoading: true },
    ])
    // The event tells the page to ask again; reading the overview earlier could still meet the
    // loading state.
    await until("session-overview-changed")
    const { chats, projects } = await overview()
    // The first three chats are the local ones. Of the same three sessions just "ses_1" lies in
    // the SSH project's directory, so a single chat follows them.
    expect(chats.slice(3)).toMatchObject([{ id: "ses_1", workspace }])
    expect(projects[2]).not.toHaveProperty("overviewLoading")
  })
})
