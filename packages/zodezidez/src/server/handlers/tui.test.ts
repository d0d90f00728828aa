/*
 * Checks that a call to a `/tui` route comes out as the right event on the event stream. The tests
 * share one server and one project folder, which contains a small plugin. `listen` must be awaited
 * before a call, as it opens the stream and then gives a function that reads what has arrived so
 * far. Events come on their own connection, so the tests poll for them and don't expect them right
 * after the answer.
 */
import { expect, it } from "vitest"
import { folder } from "../../testing/folder.ts"
import { serve } from "../../testing/server.ts"

const { client, follow, request } = await serve()
/**
 * The plugin answers only the command "greet". It calls back into the server for the project and
 * the tools before it writes, so its text proves that a plugin's client works in both directions.
 */
const directory = folder({
  ".zodezidez/plugin/remote.ts": `
    export const remote = async ({ client }) => ({
      event: async ({ event }) => {
        if (event.properties.command !== "greet") return
        const [{ data: project }, { data: tools }] = [await client.project.current(), await client.tool.ids()]
        await client.tui.appendPrompt({ body: { text: project.id + " " + tools.includes("read") } })
      },
    })`,
})
const call = client(directory)

const listen = async () => {
  const { frames } = await follow(`/event?directory=${directory}`)
  // Each call filters the same growing list again, so a poll sees frames that came after `listen`
  // returned. Other events are left out.
  return () => frames.filter(({ type }) => type.startsWith("tui.")).map(({ type, properties }) => [type, properties])
}

it("publishes what a terminal client should do, and nothing for what it refuses", async () => {
  const heard = await listen()
  const sessionID = (await call("POST", "/session", {})).body.id
  const toast = { message: "Saved", variant: "success" }
  // A duration of 0 is refused, and so is a toast's content under the type of a prompt below.
  expect((await call("POST", "/tui/show-toast", { ...toast, duration: 0 })).status).toBe(400)
  expect((await call("POST", "/tui/publish", { type: "tui.prompt.append", properties: toast })).status).toBe(400)
  expect(await call("POST", "/tui/select-session", { sessionID: "ses_x" })).toMatchObject({
    status: 404,
    body: { data: { message: "Session not found: ses_x" } },
  })

  const command = (command: string) => ["tui.command.execute", { command }]
  // The toast is sent without a duration, so 5000 is the default that the server fills in.
  const shown = ["tui.toast.show", { ...toast, duration: 5000 }]
  // Each case holds a route, its body and the event expected from it. "messages_first" is an alias
  // and is translated. "constructor" is none, and must pass unchanged even though every plain
  // object has a property of that name.
  const cases = [
    ["open-themes", undefined, command("theme.list")],
    ["open-help", undefined, command("help.show")],
    ["execute-command", { command: "messages_first" }, command("session.first")],
    ["execute-command", { command: "constructor" }, command("constructor")],
    ["show-toast", toast, shown],
    ["publish", { type: "tui.toast.show", properties: toast }, shown],
    ["select-session", { sessionID }, ["tui.session.select", { sessionID }]],
  ] as const
  for (const [route, body] of cases) expect((await call("POST", `/tui/${route}`, body)).body).toBe(true)
  // Compares the whole list in order. An event from one of the three refused calls would stand in
  // front and fail the test.
  await expect.poll(heard).toEqual(cases.map(([, , event]) => event))
})

it("lets a plugin write into the prompt", async () => {
  const heard = await listen()
  await call("POST", "/tui/execute-command", { command: "greet" })
  // "global" is the id of the project and "true" says that the tool "read" exists. The long
  // timeout leaves room for loading the plugin.
  await expect.poll(heard, { timeout: 30_000 }).toContainEqual(["tui.prompt.append", { text: "global true" }])
})

it("takes any response, and hands none of them out as a request", async () => {
  const leaving = new AbortController()
  // The request stays open while no terminal request is waiting. Only its abort makes it reject,
  // which the catch turns into "waited".
  const next = request(`/tui/control/next?directory=${directory}`, { signal: leaving.signal }).catch(() => "waited")
  for (const body of [{ a: 1 }, null, [1]]) expect((await call("POST", "/tui/control/response", body)).body).toBe(true)
  leaving.abort()
  // Had one of the three responses been handed out as a request, `next` would have resolved with
  // an answer before the abort.
  expect(await next).toBe("waited")
})
