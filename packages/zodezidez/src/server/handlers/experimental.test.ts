/*
 * Drives the experimental routes over HTTP against one server that the whole file shares, together
 * with its database and one scripted model server. Tests keep apart by working in fresh folders,
 * each reached through a client bound to it. What the routes offer no way to set, such as a
 * session's update time or a stored account, is written straight into the database by `execute`
 * while the server runs. The session lists therefore have to allow for rows that other tests left
 * behind.
 */
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { DatabaseSync } from "node:sqlite"
import * as Database from "@zodezidez/core/database"
import { eventually } from "@zodezidez/core/testing/eventually"
import { afterAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { isStep, told } from "../../testing/chat.ts"
import { folder } from "../../testing/folder.ts"
import { stdioServer } from "../../testing/mcp/project.ts"
import * as ModelServer from "../../testing/model-server.ts"
import { serve } from "../../testing/server.ts"

// Vitest runs a hoisted block before the imports of the file, so the flag is already set when the
// server's modules load. Set in plain code further down, it would come after them.
vi.hoisted(() => {
  process.env.ZODEZIDEZ_EXPERIMENTAL_BACKGROUND_SUBAGENTS = "true"
})

const { client } = await serve()
const models = await ModelServer.start()
afterAll(() => models.close())

const configured = (config: object) => client(folder({ "zodezidez.json": JSON.stringify(config) }))

/**
 * Opens a second connection to the database that the server is using. The timeout lets the
 * statement wait up to ten seconds for a lock instead of failing at once, and closing right away
 * keeps the connection from holding one.
 */
const execute = (statement: string, ...values: ReadonlyArray<string | number>) => {
  const db = new DatabaseSync(Database.path(), { timeout: 10_000 })
  db.prepare(statement).run(...values)
  db.close()
}

describe("the sessions of all projects", () => {
  /** A directory with a session for each update time. */
  const withSessions = async (times: ReadonlyArray<number>) => {
    const directory = folder()
    const call = client(directory)
    const ids: Array<string> = []
    for (const time of times) {
      const { id } = (await call("POST", "/session")).body
      // The update time can be overwritten only once the session exists. The ids are collected in
      // the order of `times`, so `ids[0]` belongs to `times[0]`.
      execute("UPDATE session SET time_updated = ? WHERE id = ?", time, id)
      ids.push(id)
    }
    const list = (query: string) => call("GET", `/experimental/session?directory=${directory}&${query}`)
    return { call, ids, list }
  }

  // A page does not end between sessions of the same update time. With times 3, 2, 2, 2, 1 and a
  // limit of two, the second place falls on a 2, so the page grows to four entries and the next
  // one holds just the 1. A cut after two would make a cursor based on time skip or repeat the
  // other 2s.
  it.each([
    { times: [3, 2, 1], pages: [[3, 2], [1]] },
    { times: [3, 2, 2, 2, 1], pages: [[3, 2, 2, 2], [1]] },
    {
      times: [3, 2, 1, 1, 1],
      pages: [
        [3, 2],
        [1, 1, 1],
      ],
    },
  ])("come exactly once when $times are paged by two", async ({ times, pages }) => {
    const { ids, list } = await withSessions(times)
    const found: Array<Array<any>> = []
    // The loop ends when an answer has no cursor header, since `headers.get` then gives null and
    // `query` becomes null too. The bound of five pages stops a cursor that never runs out from
    // hanging the test.
    for (let query: string | null = ""; query !== null && found.length < 5; ) {
      const { body, headers } = await list(`limit=2${query}`)
      found.push(body)
      const cursor = headers.get("x-next-cursor")
      query = cursor && `&cursor=${cursor}`
    }
    expect(found.map((page) => page.map(({ time }) => time.updated))).toEqual(pages)
    // Both sides are sorted because the order among sessions with equal times is left open.
    // Comparing the full lists still shows a session that is missing or comes twice.
    expect(found.flatMap((page) => page.map(({ id }) => id)).sort()).toEqual(ids.toSorted())
  })

  it("are narrowed by the query's directory, not by the header's", async () => {
    const [one, other] = [await withSessions([5]), await withSessions([6])]
    expect((await one.list("roots=true")).body).toMatchObject([{ id: one.ids[0], project: { id: "global" } }])
    // Here the directory travels in the header alone, so the sessions of both folders must come.
    // Other tests' sessions may be among them, hence `arrayContaining` and not an exact list.
    const all = (await one.call("GET", "/experimental/session")).body.map(({ id }: any) => id)
    expect(all).toEqual(expect.arrayContaining([...one.ids, ...other.ids]))
    // A limit of zero is valid, unlike a negative one: it gives an empty page and no cursor.
    const none = await one.list("limit=0")
    expect([none.body, none.headers.has("x-next-cursor")]).toEqual([[], false])
  })

  it.each(["limit=-1", "limit=1.5", "roots=yes"])("refuse %s", async (query) => {
    expect((await client(folder())("GET", `/experimental/session?${query}`)).status).toBe(400)
  })
})

it("lists the tools that a model would get", async () => {
  const call = client(folder())
  expect((await call("GET", "/experimental/tool/ids")).body).toEqual(expect.arrayContaining(["edit", "websearch"]))
  const offered = async (query: string) =>
    Object.fromEntries((await call("GET", `/experimental/tool?${query}`)).body.map((tool: any) => [tool.id, tool]))
  const own = await offered("provider=zodezidez&model=m")
  expect(own.websearch.parameters.required).toEqual(["query"])
  const other = await offered("provider=openai&model=gpt-5")
  // The filter keeps those of the three ids that were offered. For this provider and model,
  // `apply_patch` is there while `edit` and `websearch` are not.
  expect(["websearch", "edit", "apply_patch"].filter((id) => id in other)).toEqual(["apply_patch"])
  expect((await call("GET", "/experimental/tool?provider=openai")).status).toBe(400)
})

it("lists the resources of MCP servers", async () => {
  const { body } = await configured({ mcp: { docs: stdioServer } })("GET", "/experimental/resource")
  expect(Object.values(body)).toEqual([{ name: "notes", uri: "notes://all", mimeType: "text/plain", client: "docs" }])
})

it("sends a subagent that a session waits for to the background", async () => {
  const provider = { local: { options: { baseURL: models.url, apiKey: "secret" }, models: { m: {} } } }
  const call = configured({ model: "local/m", provider })
  expect((await call("GET", "/experimental/capabilities")).body).toEqual({ backgroundSubagents: true })
  // Scripted answers go just to the requests that `isStep` accepts, so other requests to the model
  // can't use them up.
  const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
  reply({ tool: "task", input: { description: "Count", prompt: "Count", subagent_type: "general" } })
  // This answer to the subagent never finishes. The parent's turn can therefore go on only because
  // the subagent was moved to the background, not because it was done.
  reply({ text: "1" }, { pause: Number.POSITIVE_INFINITY })
  reply({ text: "It goes on." })

  const { id } = (await call("POST", "/session")).body
  // Not awaited yet: the turn hangs on the subagent until the request further down releases it.
  const turn = call("POST", `/session/${id}/message`, { parts: [{ type: "text", text: "Go" }] })
  // The first step is the parent calling the tool, the second is the subagent's own. Asking for
  // the background before the second has arrived could find no running subagent.
  await eventually(() => expect(models.requests.filter(isStep)).toHaveLength(2))
  const background = async (session: string) => (await call("POST", `/experimental/session/${session}/background`)).body
  // A session that waits for no subagent gets false, and the real one's subagent stays in the
  // foreground, as the next line needs.
  expect(await background("ses_other")).toBe(false)
  expect(await background(id)).toBe(true)
  expect(told((await turn).body)).toEqual(["It goes on."])
  // The subagent still runs, but it already is in the background and so no longer counts as one
  // that the session waits for.
  expect(await background(id)).toBe(false)
})

it("lists the organisations of an account and switches between them", async () => {
  const call = client(folder())
  expect((await call("GET", "/experimental/console")).body).toEqual({
    consoleManagedProviders: [],
    switchableOrgCount: 0,
  })

  const orgs = JSON.stringify([
    { id: "one", name: "One" },
    { id: "two", name: "Two" },
  ])
  const service = createServer((_, response) => response.setHeader("content-type", "application/json").end(orgs))
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // address must not be read earlier.
  await new Promise<void>((listening) => service.listen(0, "127.0.0.1", listening))
  // Closing alone would wait for connections that are kept alive, so these are cut as well.
  onTestFinished(() => service.close().closeAllConnections())
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  // The expiry is set 3,600,000 ms, one hour, ahead, so that the access token does not run out
  // during the test.
  execute(
    `INSERT INTO account (id, email, url, access_token, refresh_token, token_expiry, time_created, time_updated)
      VALUES ('ada', 'ada@example.com', ?, 'a', 'r', ?, 1, 1)`,
    url,
    Date.now() + 3_600_000,
  )
  // The database outlives this test, and a leftover account would change what later tests see.
  onTestFinished(() => execute("DELETE FROM account"))

  const choose = (accountID: string) => call("POST", "/experimental/console/switch", { accountID, orgID: "two" })
  expect((await choose("nobody")).status).toBe(400)
  expect((await choose("ada")).body).toBe(true)
  const account = { accountID: "ada", accountEmail: "ada@example.com", accountUrl: url }
  expect((await call("GET", "/experimental/console/orgs")).body.orgs).toEqual([
    { ...account, orgID: "one", orgName: "One", active: false },
    { ...account, orgID: "two", orgName: "Two", active: true },
  ])
  expect((await call("GET", "/experimental/console")).body.switchableOrgCount).toBe(2)
})
