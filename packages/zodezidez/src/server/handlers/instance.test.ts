/*
 * Checks the routes of a single instance over HTTP: its paths, version control, helpers and
 * disposal. Each test makes its own project, so an instance booted for one folder does not affect
 * the others, though one server answers them all. The Git test is a sequence in which each step
 * relies on the state of the working tree that the step before it left.
 */
import { Path } from "@zodezidez/core/global"
import { repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { serve } from "../../testing/server.ts"

const { client, follow } = await serve()

it("tells the state of a Git repository, and applies a patch to it", async () => {
  const project = repository({ "a.txt": "one\n" })
  const call = client(project.path)
  const get = async (path: string) => (await call("GET", path)).body
  expect(await get("/path")).toEqual({
    home: Path.home,
    state: Path.state,
    config: Path.config,
    worktree: project.path,
    directory: project.path,
  })
  expect(await get("/vcs")).toMatchObject({ branch: project.git("branch", "--show-current") })

  // The change is written but not committed, so status and diff have to look at the working tree.
  project.write({ "a.txt": "one\ntwo\n" })
  const change = { file: "a.txt", additions: 1, deletions: 0, status: "modified" }
  expect(await get("/vcs/status")).toEqual([change])
  const [diff] = await get("/vcs/diff?mode=git&context=0")
  expect(diff).toEqual({ ...change, patch: expect.stringContaining("\n@@ -1,0 +2 @@ one\n+two\n") })
  expect(await get("/vcs/diff?mode=branch")).toEqual([])

  const { headers, body: patch } = await call("GET", "/vcs/diff/raw")
  expect(headers.get("content-type")).toBe("text/x-diff; charset=utf-8")
  // The working tree already holds the added line, so the patch does not fit and is refused with a
  // reason.
  expect(await call("POST", "/vcs/apply", { patch })).toMatchObject({
    status: 400,
    body: { name: "VcsApplyError", data: { message: "Patch can't be applied", reason: "not-clean" } },
  })
  // Brings back the committed text, which is the state that the patch starts from. The same patch
  // then applies and restores the second line.
  project.git("checkout", "--quiet", "a.txt")
  expect(await call("POST", "/vcs/apply", { patch })).toMatchObject({ status: 200, body: { applied: true } })
  expect(project.text("a.txt")).toBe("one\ntwo\n")
})

it("knows no version control outside a repository", async () => {
  const call = client(temporaryFolder())
  // Without a repository there is neither a branch nor a default branch, and undefined fields
  // vanish from JSON, which leaves an empty object.
  expect((await call("GET", "/vcs")).body).toEqual({})
  expect(await call("GET", "/vcs/diff/raw")).toMatchObject({ status: 200, body: "" })
  // Even an empty patch is refused: the missing repository counts before the content does.
  const { status, body } = await call("POST", "/vcs/apply", { patch: "" })
  const message = "Patch can't be applied because the project is not git-based"
  expect([status, body]).toEqual([400, { name: "VcsApplyError", data: { message, reason: "non-git" } }])
})

it("lists what helps in the project", async () => {
  const settings = {
    command: { hi: { template: "Say $1" } },
    formatter: { own: { command: ["sh"], extensions: [".x"] } },
  }
  const call = client(temporaryFolder({ "zodezidez.json": JSON.stringify(settings) }))
  const names = async (path: string) => (await call("GET", path)).body.map(({ name }: { name: string }) => name)
  expect((await call("GET", "/command")).body.find(({ name }: { name: string }) => name === "hi")).toEqual({
    name: "hi",
    source: "command",
    template: "Say $1",
    hints: ["$1"],
  })
  expect((await names("/agent"))[0]).toBe("build")
  expect(await names("/skill")).toEqual(["customize-zodezidez"])
  expect(await names("/formatter")).toContain("own")
  expect(await names("/lsp")).toEqual([])
})

it("disposes the instance when the answer is out; the next request boots another", async () => {
  const project = temporaryFolder()
  const call = client(project)
  // The stream has to be open before the disposal, or its event would be missed.
  const { frames, ended } = await follow(`/event?directory=${project}`)
  const skills = async () => (await call("GET", "/skill")).body.length
  expect(await skills()).toBe(1)
  writeFiles(project, { ".zodezidez/skills/own/SKILL.md": "---\nname: own\ndescription: Own\n---\n" })
  // Still one, the built-in skill: an instance keeps the list it has loaded and does not notice
  // the new file.
  expect(await skills()).toBe(1)

  expect(await call("POST", "/instance/dispose")).toMatchObject({ status: 200, body: true })
  // The first request after the disposal boots a new instance, which reads the folder again and
  // finds both skills.
  expect(await skills()).toBe(2)
  // The frames are complete only once the stream has ended, so they are compared after that.
  await ended
  expect(frames.map(({ type }) => type)).toEqual(["server.connected", "server.instance.disposed"])
})

// The cases are a missing mode, an unknown one and a negative number of context lines. They fail
// on the query, before it matters that the folder is no repository.
it.each(["", "?mode=all", "?mode=git&context=-1"])("refuses /vcs/diff%s", async (query) => {
  const { status, body } = await client(temporaryFolder())("GET", `/vcs/diff${query}`)
  expect([status, body.name]).toEqual([400, "BadRequest"])
})
