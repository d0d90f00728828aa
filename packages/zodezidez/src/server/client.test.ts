import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { Client } from "@zodezidez-ai/plugin"
import { expect, expectTypeOf, it } from "vitest"
import { folder } from "../testing/folder.ts"
import { serve } from "../testing/server.ts"
import { createZodezidezClient, type ZodezidezClient } from "./client.ts"

const { request, url } = await serve()

it("calls the routes of a project under their names", async () => {
  const directory = folder({ "a file.txt": "hello" })
  const client = createZodezidezClient({ baseUrl: url.href, directory })
  const { stream } = await client.event.subscribe()
  expect((await stream.next()).value).toMatchObject({ type: "server.connected" })

  const { data: session } = await client.session.create({ throwOnError: true })
  expectTypeOf(session.title).toEqualTypeOf<string>()
  expect(session.directory).toBe(directory)
  expect((await stream.next()).value).toMatchObject({ type: "session.created" })
  await stream.return()

  expect((await client.session.get({ path: { id: session.id } })).data).toEqual(session)
  expect((await client.file.read({ query: { path: "a file.txt" } })).data).toEqual({ type: "text", content: "hello" })
  // @ts-expect-error A session is named by its id.
  const { error } = await client.session.get({ path: { sessionID: session.id } })
  expect(error).toMatchObject({ name: "BadRequest" })
  const missing = client.session.get({ path: { id: "ses_x" }, throwOnError: true })
  await expect(missing).rejects.toThrow("Session not found: ses_x")
})

// Checked by the compiler: plugins are promised no method that the client lacks.
type Methods<T> = { [Name in keyof T]: T[Name] extends (...call: never) => unknown ? unknown : Methods<T[Name]> }
expectTypeOf<ZodezidezClient>().toExtend<Methods<Client>>()

it("does not let a plugin wait for the project that waits for the plugin", async () => {
  const directory = folder({
    ".zodezidez/plugin/caller.ts": `
      import { appendFileSync } from "node:fs"
      export const caller = async ({ client, directory }) => {
        const note = ({ data, error }) => appendFileSync(directory + "/notes", JSON.stringify(data ?? error) + "\\n")
        note(await client.path.get())
        note(await client.app.log({ body: { service: "caller", level: "info", message: "starting" } }))
        return {
          "shell.env": async () => note(await client.pty.list()),
          dispose: async () => note(await client.pty.list()),
        }
      }`,
  })
  const post = (path: string) =>
    request(`${path}?directory=${directory}`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: "{}",
    })
  expect((await post("/pty")).status).toBe(200)
  expect((await post("/instance/dispose")).status).toBe(200)
  const refusal = "The project is starting or ending: its plugins can call it only in between"
  await expect
    .poll(() =>
      readFileSync(join(directory, "notes"), "utf8")
        .trim()
        .split("\n")
        .map((line) => JSON.parse(line)),
    )
    .toEqual([refusal, true, [], refusal])
})
