// The location API as clients meet it, beside the first-generation engine.
import { existsSync, symlinkSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, expect, it, vi } from "vitest"
import { isStep, told } from "../testing/chat.ts"
import { folder } from "../testing/folder.ts"
import * as ModelServer from "../testing/model-server.ts"
import { serve } from "../testing/server.ts"

/**
 * All tests share this server and the model server, so each works in folders of its own to get a
 * location that no other test has touched.
 */
const server = await serve()
const models = await ModelServer.start()
afterAll(models.close)
afterEach(() => vi.unstubAllEnvs())

const project = (config: object, files = {}) => folder({ "zodezidez.json": JSON.stringify(config), ...files })
/**
 * Makes "local/m" the model of a project and points its provider at the model server of the tests,
 * so that a chat leaves the machine at no point.
 */
const chatting = {
  model: "local/m",
  provider: { local: { options: { baseURL: models.url, apiKey: "k" }, models: { m: {} } } },
}

/**
 * Sends one message in a new session, waits for the answer, and then reads the whole chat back as
 * flat lines, the user's text first: "Speak" is followed by what the model said.
 */
const say = async (directory: string, text: string) => {
  const call = server.client(directory)
  const { id } = (await call("POST", "/session", { title: "Named" })).body
  await call("POST", `/session/${id}/message`, { parts: [{ type: "text", text }] })
  return (await call("GET", `/session/${id}/message`)).body.flatMap(told)
}

it("answers the first request with the built-in agents", async () => {
  const directory = folder()
  const { location, data } = (await server.client(directory)("GET", "/api/agent")).body
  // A folder outside any repository belongs to the project "global", whose directory is the root
  // and not the folder itself.
  expect(location).toEqual({ directory, project: { id: "global", directory: "/" } })
  expect(data.map(({ id }: any) => id)).toEqual([
    "build",
    "plan",
    "general",
    "explore",
    "compaction",
    "title",
    "summary",
  ])
})

it("takes the location from the query before the header", async () => {
  // The client stands for one folder and the query names another, so the answer shows which of the
  // two was used.
  const [named, other] = [folder(), folder()]
  const get = (query: string) => server.client(other)("GET", `/api/location?${query}`)
  // One key has plain brackets and the other encoded ones; both forms have to be understood within
  // the same query.
  expect((await get(`location[directory]=${named}&location%5Bworkspace%5D=wrk_1`)).body).toMatchObject({
    directory: named,
    workspaceID: "wrk_1",
  })
  // An empty directory counts as none, and the folder of the client is used instead.
  expect((await get("location[directory]=")).body.directory).toBe(other)
  // A workspace that is malformed is refused, not ignored: "wrk_1" passes above and "mine" gives
  // 400.
  expect(await get("location[workspace]=mine")).toMatchObject({ status: 400, body: { _tag: "InvalidRequestError" } })
})

it("refuses a request that does not match in the form of its own API", async () => {
  const call = server.client(folder())
  // A limit of 0 is out of range. The newer routes report this with a "_tag", the older route
  // below reports its missing query with a "name".
  expect((await call("GET", "/api/fs/find?query=a&limit=0")).body).toMatchObject({
    _tag: "InvalidRequestError",
    kind: "Query",
  })
  expect((await call("GET", "/find/file")).body).toMatchObject({ name: "BadRequest" })
})

it("finds the skills of a new folder right after the instance was disposed, also behind a link", async () => {
  // Reading the skills first boots the location with the built-in one alone, so there is an
  // outdated list that a refresh could wrongly return. The new skill is written after that, and
  // the instance disposed just before the refresh.
  const refreshed = async (_: unknown, index: number) => {
    const real = folder()
    // Even indexes go through a link and odd ones use the folder itself. The skill is always
    // written to the real folder, so a location reached by its link has to find it too.
    const directory = index % 2 ? real : join(folder(), "link")
    if (directory !== real) symlinkSync(real, directory)
    const call = server.client(directory)
    expect((await call("GET", "/api/skill")).body.data).toHaveLength(1)
    writeFiles(real, { ".zodezidez/skill/x/SKILL.md": "---\nname: x\n---\nText" })
    await call("POST", "/instance/dispose")
    return (await call("POST", "/api/skill/refresh")).body.data.map(({ name }: any) => name)
  }
  // All twenty run at once, which gives a race between disposing and refreshing many chances to
  // show.
  expect(await Promise.all(Array.from({ length: 20 }, refreshed))).toEqual(Array(20).fill(["customize-zodezidez", "x"]))
}, 90_000)

it("lists providers and models without their keys", async () => {
  // The secret sits in a header and deep inside a variant, within a list; the provider's options
  // below hold it once more. The header "kept" must survive, so dropping all headers would not
  // pass.
  const m = {
    headers: { "X-API-Key": "hunter2", kept: "yes" },
    variants: { high: { nested: [{ authToken: "hunter2" }] } },
  }
  const on = (npm: string) => ({ npm, options: { apiKey: "hunter2" }, models: { m } })
  const call = server.client(
    project({
      provider: {
        a: on("@ai-sdk/openai"),
        b: on("@ai-sdk/openai-compatible"),
        c: { env: ["UNSET_KEY"], models: { m } },
      },
    }),
  )
  const answers = await Promise.all(
    ["provider", "model", "provider/b", "provider/c"].map((path) => call("GET", `/api/${path}`)),
  )
  // The variable that "c" needs is unset, so both lists leave it out, though it can still be asked
  // for by its id. Arrays must match in length here, which rules out further entries.
  expect(answers.map(({ body }) => body.data)).toMatchObject([
    [{ id: "a" }, { id: "b" }],
    [{ providerID: "a", request: { headers: { kept: "yes" } } }, { providerID: "b" }],
    { id: "b" },
    { id: "c" },
  ])
  // Searches the answers as one text, so a key is found at whatever depth it appears.
  expect(JSON.stringify(answers)).not.toContain("hunter2")
  expect(await call("GET", "/api/provider/d")).toMatchObject({
    status: 404,
    body: { message: "Provider not found: d" },
  })
})

it("serves a project's files so that a page among them can't act, and none from outside", async () => {
  const directory = folder({ "site/a b.html": "<script></script>" })
  const call = server.client(directory)
  // The space is encoded in the path, and the query behind it must not become part of the file
  // name.
  const { body, headers } = await call("GET", "/api/fs/read/site/a%20b.html?other=1")
  // The sandbox policy keeps a browser from running the page's scripts, and "nosniff" from
  // guessing another type than the one given.
  expect([body, Object.fromEntries(headers)]).toMatchObject([
    "<script></script>",
    { "content-type": "text/html", "content-security-policy": "sandbox", "x-content-type-options": "nosniff" },
  ])
  // The slashes are encoded because a plain "../" would be resolved before the request is sent.
  // The file does exist in the neighbouring folder, so the failure doesn't come from a missing
  // file.
  expect((await call("GET", `/api/fs/read/..%2F${basename(folder({ a: "" }))}%2Fa`)).status).toBe(500)
  expect((await call("GET", "/api/fs/list")).body.data).toEqual([{ path: "site/", type: "directory" }])
  expect((await call("GET", "/api/fs/find?query=html&type=file&limit=1")).body.data).toEqual([
    { path: "site/a b.html", type: "file" },
  ])
})

it("clones a reference, tells the model of it and lets it read there unasked", async () => {
  const origin = repository({ "guide.md": "The guide" })
  const name = `${basename(dirname(origin.path))}/library`
  origin.git("clone", "--bare", origin.path, join(dirname(origin.path), "library.git"))
  vi.stubEnv("ZODEZIDEZ_REPO_CLONE_GITHUB_BASE_URL", `file://${dirname(dirname(origin.path))}`)
  // The host of the reference "evil" is "..", so a clone placed by host and path, as "lib" is,
  // would leave the folder of clones for one named "snapshot". This file must outlast the attempt.
  writeFiles(Path.data, { "snapshot/kept": "" })
  const references = {
    lib: { repository: name, description: "The library" },
    a: { path: "./first", description: "Comes first" },
    quiet: "./undescribed",
    local: `file://${origin.path}`,
    evil: "u@..:snapshot",
  }
  const directory = project({ ...chatting, references })

  const { data } = (await server.client(directory)("GET", "/api/reference")).body
  // The references "local" and "evil" are missing, as three entries are all that may be there.
  expect(data).toMatchObject([
    { name: "lib", path: join(Path.repos, "github.com", name) },
    { name: "a" },
    { name: "quiet" },
  ])
  const filePath = join(data[0].path, "guide.md")
  // The list is answered before the clone is done, so the file has to be waited for before the
  // model may read it.
  await expect.poll(() => existsSync(filePath)).toBe(true)

  // The first reply asks for the file and the second follows its result. Nobody answers a question
  // about permission here, so "read completed" shows that none was needed.
  models.reply([{ tool: "read", input: { filePath } }], { matches: isStep })
  models.reply([{ text: "Read it." }], { matches: isStep })
  expect(await say(directory, "Read the guide")).toEqual(["Read the guide", "read completed", "Read it."])
  // The model sees "a" before "lib", although the config names "lib" first. A reference without a
  // description is listed by the API but not told to the model.
  expect(JSON.stringify(models.requests.at(-1)!.body.messages)).toMatch(
    /<available_references>.*<name>a<\/name>.*<name>lib<\/name>.*The library/,
  )
  expect(JSON.stringify(models.requests.at(-1)!.body.messages)).not.toContain("undescribed")
  expect(existsSync(join(Path.data, "snapshot/kept"))).toBe(true)
})

it("streams the events of a booting location, and stays open while a chat streams", async () => {
  // Followed before any folder of this test is booted and without naming one, so the events of
  // every location arrive in the same frames.
  const { frames } = await server.follow("/api/event")
  const booted = (directory: string) =>
    expect
      .poll(() => frames.some(({ type, location }) => type === "catalog.updated" && location?.directory === directory))
      .toBe(true)
  const directory = project(chatting)
  // Ten thousand small pieces put a load on the server while the event stream is open, and none of
  // them may be lost from the chat.
  models.reply(Array(10_000).fill({ text: "a" }), { matches: isStep })
  expect(await say(directory, "Speak")).toEqual(["Speak", "a".repeat(10_000)])
  await booted(directory)

  // A location that boots after the chat: its event can only arrive if the stream has stayed open
  // until now.
  const later = folder()
  await server.client(later)("GET", "/api/location")
  await booted(later)
  expect(frames[0]).toEqual({ id: expect.any(String), type: "server.connected", data: {} })
  const types = new Set(frames.map(({ type }) => type))
  // Of these three types, only the finished updates may reach this stream; the single pieces of
  // text and the session's status must not.
  expect(["message.part.updated", "message.part.delta", "session.status"].filter((type) => types.has(type))).toEqual([
    "message.part.updated",
  ])
}, 90_000)

it("makes and removes copies of a project", async () => {
  const call = server.client(repository({ a: "" }).path)
  const { id } = (await call("GET", "/project/current")).body
  const path = `/experimental/project/${id}/copy`
  const parent = folder()
  // The directory given is the parent; the copy itself lies below it, under its name.
  const copy = (await call("POST", path, { strategy: "git_worktree", directory: parent, name: "fix" })).body
  expect(copy).toEqual({ directory: join(parent, "fix") })
  expect((await call("POST", path, { strategy: "other", directory: parent })).body).toEqual({
    name: "ProjectCopyError",
    data: { message: "Project copy strategy unavailable: other" },
  })
  // A file that is not committed makes the copy one whose removal would lose work. Without force
  // the removal is refused and says that force is needed; with it, the folder goes.
  writeFiles(copy.directory, { work: "" })
  expect(await call("DELETE", path, { ...copy, force: false })).toMatchObject({
    status: 400,
    body: { data: { forceRequired: true } },
  })
  expect((await call("DELETE", path, { ...copy, force: true })).status).toBe(204)
  expect([(await call("POST", `${path}/refresh`)).status, existsSync(copy.directory)]).toEqual([204, false])
})

it("names a copy in the model's words, or at random", async () => {
  const call = server.client(project(chatting))
  const name = async (context: string) =>
    (await call("POST", "/experimental/project/global/copy/generate-name", { context })).body.name
  // The words are put in lower case, split at any white space and cut to three: " Add dark\ntheme
  // toggle now" becomes "add-dark-theme".
  models.reply([{ text: " Add dark\ntheme toggle now" }])
  expect(await name("A dark theme")).toBe("add-dark-theme")
  models.refuse({ status: 400 })
  // A model that refuses and a context of blanks alone both end in two random words, not in an
  // error.
  expect([await name("Refused"), await name(" ")]).toEqual(Array(2).fill(expect.stringMatching(/^[a-z]+-[a-z]+$/)))
})

it("is in the document", async () => {
  const { paths } = (await server.client(folder())("GET", "/doc")).body
  // The style tells clients to write the location as "location[directory]=…", the form that the
  // tests above send.
  expect(paths["/api/model"].get.parameters).toMatchObject([{ name: "location", style: "deepObject", explode: true }])
  expect(paths["/api/pty/{ptyID}/connect"].get["x-websocket"]).toBe(true)
})
