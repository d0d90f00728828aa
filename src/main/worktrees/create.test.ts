/*
 * Runs the creation of a worktree against a small local HTTP server that plays the agent server. A
 * test passes a function that acts on the open event stream, and the server calls it before it
 * answers the creation. That fixes the order in which outcome and answer arrive. The last test
 * goes through createWorktrees, to see what happens after the caller has stopped waiting.
 */
import { once } from "node:events"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { setTimeout as sleep } from "node:timers/promises"
import { setFlagsFromString } from "node:v8"
import { runInNewContext } from "node:vm"
import { expect, onTestFinished, test } from "vitest"
import { createGitWorktreeAndWait, inTime } from "./create.ts"
import { createWorktrees } from "./worktrees.ts"

const frame = (directory: string, type: string, properties = {}) =>
  `data: ${JSON.stringify({ directory, payload: { type, properties } })}\n\n`

/** The server acts on its event stream before it answers the request. */
async function serve(act: (stream: ServerResponse) => unknown) {
  // Set by the subscription and used by the creation request. This relies on the client opening
  // the stream first.
  let stream: ServerResponse
  const server = createServer(async ({ url }, response) => {
    if (url === "/global/event") {
      stream = response
      // A line that begins with a colon is a comment in an event stream. It sends the headers, so
      // the client's subscription gets its response, but carries no event.
      return void response.write(": open\n\n")
    }
    await act(stream)
    response.end(JSON.stringify({ directory: "/trees/a/", name: "a" }))
  }).listen(0, "127.0.0.1")
  onTestFinished(() => server.close().closeAllConnections())
  await once(server, "listening")
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, username: "u", password: "p" }
}

const create = async (act: (stream: ServerResponse) => unknown, timeout?: number) =>
  inTime(createGitWorktreeAndWait(await serve(act), { directory: "/project", name: "a" }), timeout)

test("its own outcome counts, also when it comes early", async () => {
  // Both frames arrive before the answer names the directory. The failure belongs to another
  // worktree and must be skipped. The answer says `/trees/a/`, the event `/trees/a`, so both have
  // to be brought to one form.
  const frames = frame("/trees/b", "worktree.failed", { message: "other" }) + frame("/trees/a", "worktree.ready")
  expect(await create((stream) => stream.write(frames))).toEqual({ directory: "/trees/a", name: "a" })
})

test("a garbage collection doesn't end the wait", async () => {
  // The flag affects contexts made after it, hence the new one from which `gc` is taken.
  setFlagsFromString("--expose-gc")
  const collect: () => void = runInNewContext("gc")
  const created = create(async (stream) => {
    collect()
    await sleep(100)
    stream.write(frame("/trees/a", "worktree.ready"))
  })
  expect(await created).toMatchObject({ name: "a" })
})

test("a failure, the stream's end and the time limit each end the wait", async () => {
  const failing = (message: string) => (stream: ServerResponse) =>
    stream.write(frame("/trees/a", "worktree.failed", { message }))
  await expect(create(failing("disk full"))).rejects.toThrow("disk full")
  await expect(create((stream) => stream.end())).rejects.toThrow("завершился до подготовки рабочей копии")
  // A failure with a blank message doesn't count as an outcome, so the wait goes on until its 200
  // ms are over.
  await expect(create(failing(" "), 200)).rejects.toThrow("слишком долго подготавливается")
})

test("one that has taken too long still gets the rules of its project", async () => {
  const begun = Promise.withResolvers<unknown[]>()
  const approvalModes = {
    permission: async () => ({ bash: "ask" }),
    begin: async (_: unknown, { directory }: { directory: string }, rules: unknown) =>
      begun.resolve([directory, rules]),
  }
  const terminals = { killWithin: async () => {} }
  const worktrees = createWorktrees({ approvalModes, terminals, writeDiagnostic: () => {} })
  const stream = Promise.withResolvers<ServerResponse>()
  const server = await serve(stream.resolve)
  // The server answers at once but sends no event, so the caller gives up after 200 ms. The event
  // that follows must still lead to `begin`, with the permission read from the project.
  await expect(worktrees.create(server, "/project", "a", 200)).rejects.toThrow("слишком долго подготавливается")
  ;(await stream.promise).write(frame("/trees/a", "worktree.ready"))
  expect(await begun.promise).toEqual(["/trees/a", { bash: "ask" }])
})
