/*
 * Runs the project routes against one server that both tests share, with a client bound to a
 * directory of its own for each test. The first test follows a Git repository through listing and
 * partial updates, and asks for an ID that does not exist. The second starts from a plain folder
 * and checks that putting it under Git shows in the very next request.
 */
import { repository } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { folder } from "../../testing/folder.ts"
import { serve } from "../../testing/server.ts"

const { client } = await serve()

it("lists a project once it was opened, and changes only what is sent", async () => {
  const { path } = repository({ "a.txt": "listed" })
  const call = client(path)
  const { id, ...current } = (await call("GET", "/project/current")).body
  expect(current).toMatchObject({ worktree: path, vcs: "git", sandboxes: [] })

  await call("PATCH", `/project/${id}`, { icon: { color: "red" }, commands: { start: "make" } })
  const changed = { id, name: "Mine", icon: { color: "red" }, commands: { start: "make" } }
  // Only the name is sent now, yet the icon and the commands of the request before must still be
  // there.
  expect((await call("PATCH", `/project/${id}`, { name: "Mine" })).body).toMatchObject(changed)
  expect((await call("GET", "/project")).body).toContainEqual(expect.objectContaining(changed))
  expect((await call("GET", `/project/${id}/directories`)).body).toEqual([{ directory: path }])

  // An unknown ID has an empty list of directories, while an update of it is refused with 404.
  expect((await call("GET", "/project/unknown/directories")).body).toEqual([])
  expect(await call("PATCH", "/project/unknown", { name: "x" })).toMatchObject({
    status: 404,
    body: { _tag: "ProjectNotFoundError", projectID: "unknown", message: "Project not found: unknown" },
  })
})

it("puts a plain folder under Git, and the next request knows it", async () => {
  const directory = folder()
  const call = client(directory)
  expect((await call("GET", "/project/current")).body.vcs).toBeUndefined()
  const { body: project } = await call("POST", "/project/git/init")
  expect(project).toMatchObject({ vcs: "git", worktree: directory })
  expect((await call("GET", "/project/current")).body).toEqual(project)
  // Asking a second time changes nothing and answers with the same project.
  expect((await call("POST", "/project/git/init")).body).toEqual(project)
})
