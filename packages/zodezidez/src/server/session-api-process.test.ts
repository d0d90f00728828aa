// A second-generation session across the death of its server.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { expect, it, onTestFinished } from "vitest"
import { openSession, projectFor, promptsOf, until } from "../testing/event-session.ts"
import * as ModelServer from "../testing/model-server.ts"
import { startServer } from "../testing/server-process.ts"

const start = async () => {
  const server = await startServer()
  // The kill at the end is for tests that fail half-way; a server process would outlive them
  // otherwise.
  onTestFinished(async () => void (await server.stop("SIGKILL")))
  return server
}

it("goes on after a kill during a command, and stops cleanly in the middle of a turn", {
  timeout: 180_000,
}, async () => {
  const model = await ModelServer.start({ unscriptedStatus: 400 })
  onTestFinished(model.close)
  const directory = projectFor(model)
  // The command ends by itself once its server is gone.
  model.reply([{ tool: "bash", input: { command: "touch running; while kill -0 $PPID; do sleep 0.1; done" } }])
  const killed = await start()
  const before = await openSession(killed, directory)
  await before.prompt("first")
  // The file appears once the command runs, so the kill surely hits a tool call in progress.
  await until(() => existsSync(join(directory, "running")))
  await before.prompt("queued", { delivery: "queue" })
  await killed.stop("SIGKILL")

  const server = await start()
  const session = await openSession(server, directory, before.id)
  // Two answers are enough: one for "more", one for the prompt that was queued before the kill.
  // The interrupted call is recorded as an error and not run again.
  for (const text of ["One", "Two"]) model.reply([{ text }])
  await session.say("more")
  expect(await session.messages()).toMatchObject([
    { text: "first" },
    { content: [{ state: { status: "error", error: { message: "Tool execution interrupted" } } }] },
    { text: "more" },
    { content: [{ text: "One" }] },
    { text: "queued" },
    { content: [{ text: "Two" }] },
  ])
  expect(model.requests.map((request) => promptsOf(request).at(-1))).toEqual(["first", "more", "queued"])

  model.reply([{ text: "So far" }, { pause: Number.POSITIVE_INFINITY }])
  await session.prompt("last")
  // Six messages came before, "last" is at index 6, and its answer at index 7. Some content there
  // means that the turn is in the middle of its stream.
  await until(async () => (await session.messages())[7]?.content.length)
  await session.prompt("waits", { delivery: "queue" })
  // This event stream stays open and unread, and must not hold up the clean stop.
  await server.request(`${session.path}/event`)
  expect(await server.stop()).toBe(0)

  const after = await openSession(await start(), directory, before.id)
  // One entry means that "waits", still queued at the stop, has not become a message.
  expect((await after.messages()).slice(7)).toMatchObject([
    { content: [{ text: "So far" }], error: { message: "Provider turn interrupted" } },
  ])
})
