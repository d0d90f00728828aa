/*
 * Sends real requests to one running server and checks the configuration routes by their answers,
 * the file on disk, the event streams and what a later GET returns. Most tests work in a temporary
 * folder of their own, which keeps their instances apart. The user's own settings and the global
 * event stream belong to the whole server, so the username set through `/global/config` outlives
 * its test. Effects that may come after the answer are polled with `eventually`. The last test
 * covers the log route in the same way.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { eventually } from "@zodezidez/core/testing/eventually"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { serve } from "../../testing/server.ts"

const { client, follow, request } = await serve()

it("changes the file that the project's configuration is read from, and keeps what its owner wrote", async () => {
  // The comment and the `{env:HOME}` reference are the bait: writing back the parsed configuration
  // would drop the first and replace the second with its value.
  const text = '{\n  // mine\n  "username": "{env:HOME}",\n  "instructions": ["a.md"]\n}\n'
  const project = temporaryFolder({ "zodezidez.jsonc": text })
  const call = client(project)
  const { frames, ended } = await follow(`/event?directory=${project}`)
  const command = (name: string) => ({ command: { [name]: { template: name } } })
  const patches = ["a", "b", "c", "d"].map(command)
  // Four patches go out at once, so a write that overwrote another would lose a command.
  // Promise.all keeps the order of the requests, which is why shifting `patches` pairs each answer
  // with its own patch.
  for (const answer of await Promise.all(patches.map((patch) => call("PATCH", "/config", patch)))) {
    expect(answer).toMatchObject({ status: 200, body: patches.shift() })
  }
  await ended
  expect(frames.at(-1).type).toBe("server.instance.disposed")

  const written = readFileSync(join(project, "zodezidez.jsonc"), "utf8")
  expect(written).toContain('// mine\n  "username": "{env:HOME}"')
  const { body } = await call("GET", "/config")
  // Sorted because the simultaneous writes may land in any order.
  expect(Object.keys(body.command).sort()).toEqual(["a", "b", "c", "d"])
  expect(body).toMatchObject({ username: process.env.HOME, instructions: ["a.md"] })
})

it("makes a change count for an instance that has booted since the request began", async () => {
  const directory = temporaryFolder()
  const call = client(directory)
  await call("GET", "/config")
  // A body that stays open lets the test hold a request halfway: its start is sent here, and its
  // end only after another patch and a GET have been answered.
  const body = new TransformStream<Uint8Array>()
  const writer = body.writable.getWriter()
  const headers = { "content-type": "application/json" }
  const init = { method: "PATCH", headers, body: body.readable, duplex: "half" } as const
  const late = request(`/config?directory=${directory}`, init)
  await writer.write(Buffer.from("{"))
  await call("PATCH", "/config", { snapshot: false })
  // This GET needs an instance with the new setting, so one is running before the late body is
  // complete.
  expect((await call("GET", "/config")).body.snapshot).toBe(false)
  await writer.write(Buffer.from('"username":"late"}'))
  await writer.close()
  expect((await late).status).toBe(200)
  await eventually(async () => expect((await call("GET", "/config")).body.username).toBe("late"))
})

it("says what is wrong with a configuration", async () => {
  const broken = client(temporaryFolder({ "zodezidez.json": "{" }))
  const { status, body } = await broken("PATCH", "/config", { username: "me" })
  expect([status, body.name]).toEqual([400, "ConfigJsonError"])
  for (const path of ["/config", "/global/config"]) {
    const { status, body } = await client(temporaryFolder())("PATCH", path, { logLevel: "LOUD" })
    expect([status, body.name, body.data.kind]).toEqual([400, "BadRequest", "Payload"])
  }
})

it("disposes all instances when the user's own settings change, and only then", async () => {
  const call = client(temporaryFolder())
  const { frames } = await follow("/global/event")
  const heard = () => frames.flatMap(({ payload }) => (/disposed$/.test(payload.type) ? [payload.type] : []))
  const username = async () => (await call("GET", "/config")).body.username
  // Guards the check further down, which would prove nothing if the name were "me" from the start.
  expect(await username()).not.toBe("me")

  const changed = await call("PATCH", "/global/config", { username: "me" })
  expect(changed).toMatchObject({ status: 200, body: { username: "me" } })
  await eventually(() => expect(heard()).toContain("global.disposed"))
  // The first "global.disposed" has to be the last entry as well, so it comes once and after the
  // instances: in a list of two its index is 1.
  expect(heard().indexOf("global.disposed")).toBe(heard().length - 1)
  expect(await username()).toBe("me")
  expect((await call("GET", "/global/config")).body).toEqual(changed.body)

  // Emptied in place, because `heard` and the stream share this array. Repeating the same value
  // should dispose of nothing, so the one pair expected below belongs to the POST.
  frames.length = 0
  expect((await call("PATCH", "/global/config", { username: "me" })).body).toEqual(changed.body)
  expect(await call("POST", "/global/dispose")).toMatchObject({ status: 200, body: true })
  await eventually(() => expect(heard()).toEqual(["server.instance.disposed", "global.disposed"]))
})

it("writes a client's lines to the log", async () => {
  const call = client("/")
  const line = { service: "app", level: "warn", message: "the window is gone", extra: { a: 1 } }
  expect(await call("POST", "/log", line)).toMatchObject({ status: 200, body: true })
  const log = () => readFileSync(join(Path.log, "zodezidez.log"), "utf8").split("\n")
  // The keys of `extra` become fields of the line, and the `( |$)` keeps a value such as 10 from
  // passing for 1.
  await eventually(() =>
    expect(log().find((each) => each.includes("the window is gone"))).toMatch(/ level=WARN .* a=1( |$)/),
  )
  const { service: _, ...nameless } = line
  for (const wrong of [{ ...line, level: "loud" }, nameless])
    expect((await call("POST", "/log", wrong)).status).toBe(400)
})
