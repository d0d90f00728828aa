// A control plane and the server of a remote workspace, as two processes. The cases share them, and run in order.
import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, expect, it, onTestFinished, vi } from "vitest"
import { WebSocket } from "ws"
import { openSession } from "../../testing/event-session.ts"
import { folder } from "../../testing/folder.ts"
import { project, startModel } from "../../testing/server-process.ts"
import { REMOTE, startPair } from "../../testing/workspaces.ts"

// A wait gives up after 60 seconds, well before its case does at 120, so a failure reports the
// expectation that did not hold and not a bare timeout. `waitFor` retries while the check throws,
// so a check has to throw, and returning false would count as success.
vi.setConfig({ testTimeout: 120_000 })
const until = <A>(check: () => A | Promise<A>) => vi.waitFor(check, { timeout: 60_000, interval: 50 })

const model = await startModel()
const pair = await startPair(model, { "image.png": "\0old", "sub/text.txt": "one\n" })
const { here, there, plane } = pair
/**
 * Replaced when the other server is started again. The helpers and `afterAll` read the variable
 * when they run, so they reach the process that is current then.
 */
let { remote } = pair
afterAll(() => Promise.all([plane.stop("SIGKILL"), remote.stop("SIGKILL"), model.close()]))

const ROOT = "/experimental/workspace"
/**
 * Fails on any status from 300 up and shows the body in the message. `ask` picks the server, or a
 * client for another folder. Cases that expect a refusal use `plane.ask` directly.
 */
const ok = async (method: string, path: string, body?: unknown, ask = plane.ask) => {
  const answer = await ask(method, path, body)
  expect(answer.status, JSON.stringify(answer.body)).toBeLessThan(300)
  return answer.body
}
/** With a title, so that none is written behind the test's back. */
const open = async (query = ""): Promise<string> => (await ok("POST", `/session${query}`, { title: "Chat" })).id
/**
 * The answer comes when the prompt is over. A case that holds a command keeps this promise, and
 * awaits it after the release or the move.
 */
const say = (id: string, text: string) => ok("POST", `/session/${id}/message`, { parts: [{ type: "text", text }] })
const partsOf = async (id: string): Promise<Array<any>> =>
  (await ok("GET", `/session/${id}/message`)).flatMap((message: any) => message.parts)
/**
 * Holds the user's texts as well as the model's, in order. Parts without a text, such as tool
 * calls, drop out.
 */
const textsOf = async (id: string) => (await partsOf(id)).flatMap(({ text }) => text ?? [])
const workspaceOf = async (id: string) => (await ok("GET", `/session/${id}`)).workspaceID
const warp = (sessionID: string, id: string | null, copyChanges = false) =>
  plane.ask("POST", `${ROOT}/warp`, { id, sessionID, copyChanges })
/**
 * The empty object says that the caller knows nothing, so the whole history comes back and is then
 * narrowed to one session.
 */
const logOf = async (id: string, { ask }: typeof plane) =>
  (await ok("POST", "/sync/history", {}, ask)).filter((row: any) => row.aggregate_id === id)
const sameLogs = (id: string) => until(async () => expect(await logOf(id, plane)).toEqual(await logOf(id, remote)))
const statusIs = (status: string) =>
  until(async () => expect(await ok("GET", `${ROOT}/status`)).toContainEqual({ workspaceID: REMOTE, status }))
/** A look at a worktree must not lock its index: the server may be filling it. */
const env = { ...process.env, GIT_OPTIONAL_LOCKS: "0" }
const git = (cwd: string, ...args: Array<string>) => execFileSync("git", args, { cwd, encoding: "utf8", env })

/** A command that runs until the test lets it go. */
const held = (then = "true") => {
  const gate = join(folder(), "gate")
  // The loop also ends when the parent process is gone, so a killed server leaves no shell waiting
  // for a gate that nobody will write.
  const command = `until [ -e ${gate} ] || ! kill -0 $PPID; do sleep 0.05; done; ${then}`
  return { step: [{ tool: "bash", input: { command, description: "Wait" } }], release: () => writeFileSync(gate, "") }
}
const toolIs = (id: string, status: string) =>
  until(async () => expect((await partsOf(id)).findLast(({ type }) => type === "tool")?.state.status).toBe(status))

it("connects a plugin's workspace, and shows what a prompt does there", async () => {
  expect((await ok("GET", `${ROOT}/adapter`)).map(({ type }: any) => type)).toEqual(["worktree", "box"])
  expect(await plane.ask("POST", ROOT, { type: "other" })).toMatchObject({
    status: 400,
    body: { name: "WorkspaceCreateError", data: { message: "Unknown workspace adapter: other" } },
  })
  expect(await ok("POST", ROOT, { id: REMOTE, type: "box" })).toMatchObject({ id: REMOTE, directory: null })
  expect(JSON.parse(readFileSync(join(pair.notes, "environment"), "utf8"))).toMatchObject({
    ZODEZIDEZ_WORKSPACE_ID: REMOTE,
    ZODEZIDEZ_AUTH_CONTENT: "{}",
  })
  // Until the connection stands, requests for this workspace are answered with a 503.
  await statusIs("connected")

  const id = await open(`?workspace=${REMOTE}`)
  const command = held("echo made > made.txt")
  model.script(command.step, [{ text: "Done" }])
  const answer = say(id, "Make it")
  // A session's messages are read from the control plane's copy. Seeing the tool as running
  // therefore shows that events arrive while the prompt is still at work, and not just at its end.
  await toolIs(id, "running")
  command.release()
  await answer
  expect(await textsOf(id)).toEqual(["Make it", "Done"])
  expect([there, here].map((directory) => existsSync(join(directory, "made.txt")))).toEqual([true, false])
  // The worktree is shared with later cases, which carry changes into it and compare files there.
  rmSync(join(there, "made.txt"))
})

it("passes on an event stream, a page's request and a terminal's socket", async () => {
  const query = `workspace=${REMOTE}`
  // The other server would refuse a request that is marked like this and names no origin.
  const headers = {
    ...plane.headers,
    origin: "qz://renderer",
    "sec-fetch-site": "cross-site",
    "x-zodezidez-ticket": "1",
  }
  const events = (await plane.request(`/event?${query}`, { headers })).body!.getReader()
  expect(Buffer.from((await events.read()).value!).toString()).toContain("server.connected")
  await events.cancel()

  // The first `read` waits for the socket's input, the `echo` shows that input with the directory,
  // and the second `read` keeps the terminal open until another newline. Sending `in` thus gives
  // `in-` followed by the remote folder.
  const { id } = await ok("POST", `/pty?${query}`, { command: "sh", args: ["-c", "read x; echo $x-$PWD; read x"] })
  const issued = await plane.request(`/pty/${id}/connect-token?${query}`, { method: "POST", headers })
  const { ticket } = (await issued.json()) as { ticket: string }
  const connect = (ticket: string) => new WebSocket(new URL(`/pty/${id}/connect?${query}&ticket=${ticket}`, plane.url))
  // The refusal comes as a close code on an open socket. A refused upgrade would raise an error
  // event instead, and `once` would reject.
  expect((await once(connect("made-up"), "close"))[0]).toBe(1011)

  const socket = connect(ticket)
  let shown = ""
  socket.on("message", (data) => (shown += data))
  await once(socket, "open")
  socket.send("in\n")
  // Output may arrive in several messages, so it is gathered in `shown` and checked as a whole.
  await until(() => expect(shown).toContain(`in-${there}`))
  socket.send("\n")
  expect((await once(socket, "close"))[0]).toBe(1000)
})

it("warps a chat there, back and there again, with one history on both sides", async () => {
  const id = await open()
  for (const text of ["a", "b", "c"]) {
    model.script([{ text }])
    await say(id, text)
  }
  expect((await logOf(id, plane)).length).toBeGreaterThan(20)
  expect(await warp(id, "wrk_unknown")).toMatchObject({
    status: 404,
    body: { data: { message: "Workspace not found: wrk_unknown" } },
  })

  // Null stands for the control plane itself. The three legs go there, back and there again, so
  // the last one meets a server that already holds an older part of the chat.
  for (const [text, workspace] of [
    ["d", REMOTE],
    ["e", null],
    ["f", REMOTE],
  ] as const) {
    // Each warp meets a running prompt, which must not write on.
    model.script(held().step)
    // Nothing releases this command, so the prompt can end only because the warp stops it. That is
    // what awaiting `running` checks.
    const running = say(id, "hold")
    await toolIs(id, "running")
    expect(await warp(id, workspace)).toMatchObject({ status: 204 })
    await running
    expect(await workspaceOf(id)).toBe(workspace ?? undefined)
    model.script([{ text }])
    await say(id, text)
    // The user's text and the model's answer are the same word. Anything that the stopped prompt
    // wrote late would push one of them out of the last two.
    expect((await textsOf(id)).slice(-2)).toEqual([text, text])
  }

  // A refused warp must leave the chat where it was: still at the remote workspace, and still open
  // to writes.
  expect((await warp(id, "wrk_unknown")).status).toBe(404)
  await ok("PATCH", `/session/${id}`, { title: "Still there" })
  expect(await ok("GET", `/session/${id}`)).toMatchObject({ title: "Still there", workspaceID: REMOTE })
  await sameLogs(id)
})

it("takes a chat's subagents along, stops its drain, and does not fetch it again once it is deleted", async () => {
  const id = await open()
  const { id: child } = await ok("POST", "/session", { parentID: id, title: "Subagent" })
  // Each round opens the session on the server that holds the chat at that moment: first the
  // control plane, then the remote one on the way back.
  for (const [server, workspace] of [
    [plane, REMOTE],
    [remote, null],
  ] as const) {
    const session = await openSession(server, here, id)
    const toolStatus = async () => (await session.messages()).at(-1)?.content?.[0]?.state?.status
    model.script(held().step)
    await session.prompt("hold")
    await until(async () => expect(await toolStatus()).toBe("running"))
    expect(await warp(id, workspace)).toMatchObject({ status: 204 })
    // Read once and without a retry: the tool must already have been ended when the warp answers.
    expect(await toolStatus()).toBe("error")
    if (workspace) expect((await session.prompt("here")).status).toBe(503)
    // Only the parent was warped, and the child must report the same workspace.
    expect([await workspaceOf(id), await workspaceOf(child)]).toEqual([workspace ?? undefined, workspace ?? undefined])
  }

  await ok("DELETE", `/session/${id}`)
  // Any warp fetches the history.
  expect((await warp(await open(), REMOTE)).status).toBe(204)
  expect([await logOf(id, plane), await logOf(child, plane)]).toEqual([[], []])
})

it("answers what the caller lacks of the history, however many sessions it knows", async () => {
  const all: Array<any> = await ok("POST", "/sync/history", {})
  expect(all.map(({ seq }) => seq)).toEqual(all.map(({ seq }) => seq).sort((a, b) => a - b))
  const id = all.at(-1).aggregate_id
  // Maps each session to the last sequence number that the caller has. With 5 for `id`, its rows 0
  // to 5 are left out and 6 onwards are sent, while sessions that are not named come whole. The
  // 40,000 made-up ones swell the request and must change nothing.
  const known = { ...Object.fromEntries(Array.from({ length: 40_000 }, (_, n) => [`ses_${n}`, 1])), [id]: 5 }
  const others = all.filter((row) => row.aggregate_id !== id || row.seq > 5)
  expect(await ok("POST", "/sync/history", known)).toEqual(others)
  expect((await plane.ask("POST", "/sync/steal", { sessionID: id })).status).toBe(400)
})

it("fetches the history after a gap, and reads a chat whose folder is not on this machine", async () => {
  const id = await open(`?workspace=${REMOTE}`)
  const [created] = await logOf(id, remote)
  const data = { ...created.data, info: { ...created.data.info, directory: "/only/over/there" } }
  // A replayed event is not announced.
  const silent = { id: "evt_silent", aggregateID: id, seq: 1, type: "session.updated.1", data }
  await ok("POST", "/sync/replay", { directory: "", events: [silent] }, remote.ask)
  // The control plane holds row 0 and is now told of row 2, so it has to fetch row 1. The rows can
  // be read right after, without a retry, because this answer is held back until the copy has
  // caught up.
  await ok("PATCH", `/session/${id}`, { title: "After the gap" })
  expect((await logOf(id, plane)).map(({ seq }: any) => seq)).toEqual([0, 1, 2])
  expect(await ok("GET", `/session/${id}`)).toMatchObject({ title: "After the gap", directory: "/only/over/there" })
  expect(await partsOf(id)).toEqual([])
})

it("refuses requests while the other server is dead, and catches up when it is back", async () => {
  const id = await open(`?workspace=${REMOTE}`)
  // Its port may go to any other server.
  pair.pointAt({ url: "http://127.0.0.1:1" })
  await remote.stop("SIGKILL")
  // Retried because the loss takes a moment to be noticed, and until then the request may fail in
  // another way.
  await until(async () =>
    expect(await plane.ask("PATCH", `/session/${id}`, { title: "Lost" })).toMatchObject({
      status: 503,
      body: `broken sync connection for workspace: ${REMOTE}`,
    }),
  )
  // Reading a session is answered from the local copy, so it works without the other server. The
  // title shows that none of the refused changes was applied.
  expect(await ok("GET", `/session/${id}`)).toMatchObject({ title: "Chat" })
  expect(await partsOf(id)).toEqual([])
  // Copying changes needs the worktree of the dead server. The warp fails as a whole, and the chat
  // keeps its workspace.
  expect(await warp(id, null, true)).toMatchObject({ status: 400, body: { name: "WorkspaceWarpError" } })
  expect(await workspaceOf(id)).toBe(REMOTE)

  remote = await pair.startRemote()
  const foreign = await ok("POST", "/session", {}, remote.client(project(model)))
  // Made before the control plane is pointed at the new process, so no live event can bring it.
  // The title can arrive only by catching up, and must be there once the status says connected.
  await ok("PATCH", `/session/${id}`, { title: "Missed" }, remote.ask)
  pair.pointAt(remote)
  await statusIs("connected")
  expect(await ok("GET", `/session/${id}`)).toMatchObject({ title: "Missed" })
  // Its project is unknown here.
  expect((await plane.ask("GET", `/session/${foreign.id}`)).status).toBe(404)
})

it("carries a worktree's changes byte for byte, or leaves the chat where it is", async () => {
  const worktree = await ok("POST", ROOT, { type: "worktree" })
  // The answer may come before the files are checked out, and until then git reports them as
  // changed.
  await until(() => expect(git(worktree.directory, "status", "--short")).toBe(""))
  const id = await open(`?workspace=${worktree.id}`)
  // Neither list of bytes is valid UTF-8, so a patch that passed through a string on its way would
  // come out altered.
  const changes = { "image.png": Buffer.from([0, 0x89, 0xff]), "new.txt": Buffer.from([0xcf, 0xf0, 0xe8, 13, 10]) }
  writeFiles(worktree.directory, changes)

  writeFiles(there, { "new.txt": "in the way" })
  expect(await warp(id, REMOTE, true)).toMatchObject({
    status: 400,
    body: { name: "VcsApplyError", data: { reason: "not-clean" } },
  })
  // The changes are refused before the chat moves, so the other server has no row of its history.
  expect([await workspaceOf(id), await logOf(id, remote)]).toEqual([worktree.id, []])

  rmSync(join(there, "new.txt"))
  expect(await warp(id, REMOTE, true)).toMatchObject({ status: 204, body: "" })
  for (const [name, bytes] of Object.entries(changes)) expect(readFileSync(join(there, name))).toEqual(bytes)
  expect(await workspaceOf(id)).toBe(REMOTE)
})

it("adopts a worktree, runs a chat in it, and removes both", async () => {
  const directory = join(folder(), "adopted")
  git(here, "worktree", "add", "--quiet", "--detach", directory)
  // Two runs at once find the same new worktree, and it must still be adopted only once.
  await Promise.all([ok("POST", `${ROOT}/sync-list`), ok("POST", `${ROOT}/sync-list`)])
  const [workspace, ...twice] = (await ok("GET", ROOT)).filter(({ name }: any) => name === "adopted")
  expect(twice).toEqual([])

  const id = await open()
  expect((await warp(id, workspace.id)).status).toBe(204)
  const command = held("touch made")
  model.script(command.step, [{ text: "Done" }])
  const answer = say(id, "Make it")
  // It is read in the session's own directory, where nothing runs.
  await toolIs(id, "running")
  command.release()
  await answer
  expect(existsSync(join(directory, "made"))).toBe(true)
  const session = await openSession(plane, here, id)
  // The path is relative, so the file shows which directory the session works in. This prompt goes
  // through the other session client, after the one above went through `say`.
  model.script([{ tool: "write", input: { path: "written", content: "" } }], [{ text: "Done" }])
  await session.say("Write it")
  expect([directory, here].map((folder) => existsSync(join(folder, "written")))).toEqual([true, false])

  expect(await ok("DELETE", `${ROOT}/${workspace.id}`)).toEqual(workspace)
  expect([existsSync(directory), (await plane.ask("GET", `/session/${id}`)).status]).toEqual([false, 404])
  // Deleting a workspace that is already gone still has to succeed.
  await ok("DELETE", `${ROOT}/${workspace.id}`)
})

it("moves a chat into a folder of another worktree with its changes, unless they conflict", async () => {
  const second = join(folder(), "second")
  git(here, "worktree", "add", "--quiet", "--detach", second)
  // Runs even when the case fails, so the shared repository does not keep the extra worktree.
  onTestFinished(() => void git(here, "worktree", "remove", "--force", second))
  const sessionID = await open()
  const move = (directory: string) =>
    plane.ask("POST", "/experimental/control-plane/move-session", {
      sessionID,
      destination: { directory },
      moveChanges: true,
    })
  const refusal = (message: string) => ({ status: 400, body: { name: "MoveSessionError", data: { message } } })
  // One file is tracked and gets edited, the other is new, so the move has to carry both kinds.
  const changes = { "sub/text.txt": "two\n", "fresh.txt": "fresh\n" }
  const contents = (top: string) => Object.keys(changes).map((name) => readFileSync(join(top, name), "utf8"))
  writeFiles(here, changes)

  expect(await move(project(model))).toMatchObject(refusal("Destination directory belongs to another project"))
  writeFiles(second, { "sub/text.txt": "other\n" })
  expect(await move(join(second, "sub"))).toMatchObject(
    refusal("Unable to apply your changes in the destination directory. The files may conflict with existing changes."),
  )
  const missing = join(second, "missing")
  expect(await move(missing)).toMatchObject(refusal(`Destination directory does not exist: ${missing}`))
  // After three refusals the source must still hold both changes.
  expect(contents(here)).toEqual(Object.values(changes))

  git(second, "checkout", "--quiet", ".")
  // A prompt that runs on would write where the chat has been.
  model.script(held().step)
  const running = say(sessionID, "hold")
  await toolIs(sessionID, "running")
  expect((await move(join(second, "sub"))).status).toBe(204)
  await running
  // The destination is the folder `sub`, yet the files land relative to the top of the worktree:
  // `sub/text.txt` does not become `sub/sub/text.txt`. The clean status below shows that they were
  // moved and not copied.
  expect(contents(second)).toEqual(Object.values(changes))
  expect(git(here, "status", "--short")).toBe("")
  expect(await ok("GET", `/session/${sessionID}`)).toMatchObject({ directory: join(second, "sub"), path: "sub" })
})

it("takes the schema's address, which it adds to the settings of each worktree, for no conflict", async () => {
  const first = project(model, { "a.txt": "old" })
  const second = join(folder(), "second")
  git(first, "worktree", "add", "--quiet", "--detach", second)
  const ask = plane.client(first)
  // Loading the settings makes the server write `$schema` into the file of each worktree. Both
  // copies therefore differ from the commit before the case changes anything.
  for (const client of [ask, plane.client(second)]) await ok("GET", "/config", undefined, client)
  // Taken after that addition, so the text holds both the schema's address and a change of the
  // case's own.
  const settings = readFileSync(join(first, "zodezidez.json"), "utf8").replace("local/m", "local/n")
  const diffs = () => [first, second].map((folder) => git(folder, "diff"))
  const { id: sessionID } = await ok("POST", "/session", { title: "Chat" }, ask)
  const move = () =>
    ask("POST", "/experimental/control-plane/move-session", {
      sessionID,
      destination: { directory: second },
      moveChanges: true,
    })

  writeFiles(first, { "a.txt": "mine", "zodezidez.json": settings })
  writeFiles(second, { "a.txt": "theirs" })
  const before = diffs()
  expect(before[1]).toContain("$schema")
  expect((await move()).status).toBe(400)
  // The conflict in `a.txt` stops the move, and neither side may change, not even the line with
  // the address in the second worktree.
  expect(diffs()).toEqual(before)

  git(second, "checkout", "--quiet", "a.txt")
  expect((await move()).status).toBe(204)
  // The second worktree ends with exactly the diff that the first one had, so the address is there
  // once. The first is left without changes.
  expect(diffs()).toEqual(["", before[0]])
})
