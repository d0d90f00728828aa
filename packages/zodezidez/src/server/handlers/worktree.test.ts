/*
 * Checks the worktree routes against real Git repositories in temporary folders. `project` makes a
 * repository and listens to the global events, and its `create` asks for a worktree and waits
 * until that is announced as ready. The tests then look at files, branches, events and processes,
 * because much of the work goes on after the answer. The groups cover making, resetting and
 * removing a worktree, above all which folders must stay untouched.
 */
import { randomUUID } from "node:crypto"
import { existsSync, mkdirSync, rmSync, symlinkSync } from "node:fs"
import { dirname, join } from "node:path"
import { eventually } from "@zodezidez/core/testing/eventually"
import { at, repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { AbsolutePath } from "@zodezidez/schema/base"
import { describe, expect, it } from "vitest"
import { serve } from "../../testing/server.ts"

const { client, follow } = await serve()
const route = "/experimental/worktree"
/**
 * The shape of a refusal. Without a message any text will do.
 */
const failure = (name: string, message: unknown = expect.any(String)) => ({
  status: 400,
  body: { name, data: { message } },
})

/** A project of its own on the branch "main", and what a client hears of it. */
const project = async (start = "") => {
  // The random file makes the first commit of each repository differ. With equal content two of
  // them could get the same commit hash.
  const main = repository({ "src/a.txt": "one", ".gitignore": "*.log", id: randomUUID() })
  main.git("branch", "-M", "main")
  const call = client(main.path)
  const { id } = (await call("GET", "/project/current")).body
  await call("PATCH", `/project/${id}`, { commands: { start } })
  const { frames } = await follow("/global/event")
  // Waits for the first frame, so that the stream is known to be open before a test causes any
  // event.
  await eventually(() => expect(frames).not.toEqual([]))
  // All projects report on one global stream, so both type and directory must match. The list is
  // filtered anew on each call, as frames keep coming.
  const heard = (type: string, directory: string) =>
    frames.filter((frame) => frame.payload.type === type && frame.directory === directory)

  const create = async (input?: object) => {
    const { body: info } = await call("POST", route, input)
    // The answer comes before the files are in place, so a test may use the worktree only after
    // this event. A length of 1 also refuses a double announcement.
    await eventually(() => expect(heard("worktree.ready", info.directory)).toHaveLength(1))
    return { ...at(AbsolutePath.make(info.directory)), info }
  }
  return { main, id, call, heard, create }
}

describe("a new worktree", () => {
  it("gets its files, is announced, and runs both start commands in order", async () => {
    const { id, call, heard, create } = await project("echo project >> ran.log")
    // The name is turned into one that suits a folder and a branch: "My Feature!" becomes
    // "my-feature".
    const { info, path, text, git } = await create({ name: "My Feature!", startCommand: "echo own >> ran.log" })
    const names = { name: "my-feature", branch: "zodezidez/my-feature" }
    expect(info).toEqual({ ...names, directory: expect.stringMatching(`/worktree/${id}/my-feature$`) })
    expect(heard("worktree.ready", path)).toMatchObject([{ project: id, payload: { properties: names } }])
    expect([text("src/a.txt"), git("branch", "--show-current")]).toEqual(["one", names.branch])
    // The order of the lines shows that the project's command runs before the worktree's own. They
    // may still be running when the worktree is ready, hence the wait.
    await eventually(() => expect(text("ran.log")).toBe("project\nown\n"))
    // Only the new worktree is listed, not the main checkout.
    expect((await call("GET", route)).body).toEqual([path])
  })

  it("takes another name when it has none, or its folder or branch exists", async () => {
    const { main, create } = await project()
    // Takes the name "branch" by a Git branch alone, without a folder. Further down, "folder" is
    // taken by a folder alone, so either one is enough to force another name.
    main.git("branch", "zodezidez/branch")
    const { info, path } = await create()
    expect(info.name).toMatch(/^[a-z]+-[a-z]+$/)
    // The worktrees of a project lie side by side, so the parent of the first one is where the
    // next would go.
    mkdirSync(join(dirname(path), "folder"))
    for (const name of ["branch", "folder"])
      expect((await create({ name })).info.name).toMatch(RegExp(`^${name}-[a-z]+-[a-z]+$`))
  })

  it("is announced as failed when its files can't be written", async () => {
    const { main, call, heard } = await project()
    // Sends every file through a filter that always fails and is marked as required, so Git can't
    // write the files of the new worktree.
    main.write({ ".git/info/attributes": "* filter=broken" })
    main.git("config", "filter.broken.smudge", "false")
    main.git("config", "filter.broken.required", "true")
    // The request still gives a directory. The failure is known only later, and comes as an event.
    const { directory } = (await call("POST", route)).body
    const payload = { properties: { message: expect.stringContaining("filter") } }
    await eventually(() => expect(heard("worktree.failed", directory)).toMatchObject([{ payload }]))
    expect(heard("worktree.ready", directory)).toEqual([])
  })
})

it.each([
  ["POST", ""],
  ["DELETE", ""],
  ["POST", "/reset"],
])("%s %s is refused outside Git", async (method, path) => {
  // A plain temporary folder without a repository. The same body serves all three routes.
  const directory = temporaryFolder()
  expect(await client(directory)(method, route + path, { directory })).toMatchObject(
    failure("WorktreeNotGitError", "Worktrees are only supported for git projects"),
  )
})

describe("a reset", () => {
  // `from` is the folder the call is made for, and the body names the worktree to reset. The two
  // must not be confused when they differ.
  const reset = (from: string, directory: string) =>
    client(from)("POST", `${route}/reset?directory=${from}`, { directory })

  it("from inside leaves the worktree clean at the default branch, and starts it again", async () => {
    const { main, create } = await project("echo started >> ran.log")
    const { path, write, git, text } = await create()
    await eventually(() => expect(text("ran.log")).toBe("started\n"))
    git("commit", "--allow-empty", "-m", "own")
    // Leaves one of each kind behind: a commit of its own above, a changed file, an untracked one,
    // and a log that Git ignores.
    write({ "src/a.txt": "changed", "new.txt": "", "ran.log": "old\n" })
    // The default branch moves on after the worktree was made, so the reset has to find its
    // present commit.
    main.git("commit", "--allow-empty", "-m", "later")
    expect((await reset(path, path)).body).toBe(true)
    // Equal commits show that the worktree's own commit is gone. An empty status covers the
    // changed and the untracked file, but says nothing of the ignored log.
    expect([git("rev-parse", "HEAD"), git("status", "--porcelain")]).toEqual([main.git("rev-parse", "HEAD"), ""])
    // Had the old log survived, "old" would stand before "started".
    await eventually(() => expect(text("ran.log")).toBe("started\n"))
  })

  it("fetches a default branch that is a remote's", async () => {
    const { main, create } = await project()
    const { path, git } = await create()
    const origin = at(temporaryFolder())
    // The clone plays the remote for the very repository it was made from. `--master main` below
    // records "main" as that remote's default branch.
    origin.git("clone", main.path, ".")
    main.git("remote", "add", "--fetch", "--master", "main", "origin", origin.path)
    // Committed after the fetch above, so the worktree can reach "theirs" only if the reset
    // fetches again.
    origin.git("commit", "--allow-empty", "-m", "theirs")
    expect((await reset(main.path, path)).body).toBe(true)
    expect(git("log", "-1", "--format=%s")).toBe("theirs")
  })

  it("never touches the main checkout", async () => {
    const { main, create } = await project()
    const { path } = await create()
    const link = join(temporaryFolder(), "link")
    // The same checkout under another path, so comparing the paths as text would not be enough.
    symlinkSync(main.path, link)
    const broken = join(main.path, "inner")
    main.git("worktree", "add", "--detach", broken)
    // Without its `.git` file the folder is no worktree any more. Git run inside it would walk up
    // and find the main checkout, so a reset there would hit the wrong files.
    rmSync(join(broken, ".git"))
    main.write({ "src/a.txt": "uncommitted", "new.txt": "new" })
    for (const [from, directory, message] of [
      [path, main.path, "Cannot reset the primary workspace"],
      [path, link, "Cannot reset the primary workspace"],
      [main.path, main.path, "Cannot reset the primary workspace"],
      [path, join(main.path, "src"), "Worktree not found"],
      [path, broken, "Worktree not found"],
    ] as const) {
      expect(await reset(from, directory)).toMatchObject(failure("WorktreeResetFailedError", message))
    }
    // The uncommitted change and the untracked file are exactly what a reset would have destroyed.
    expect([main.text("src/a.txt"), main.text("new.txt")]).toEqual(["uncommitted", "new"])
  })
})

it("a start script that still runs is ended by a reset, and by a removal", async () => {
  const outside = at(temporaryFolder())
  // `$$` is the process id of the shell, and `exec` lets `sleep` take over that process. The id in
  // the file is therefore the one that keeps running for 600 seconds.
  const { call, create } = await project(`echo $$ >> "${outside.path}/started"; exec sleep 600`)
  const started = (count: number) =>
    eventually(() => {
      // Until the first script has started there is no file, which counts as no ids. Two lines
      // "12" and "15" give [12, 15].
      const ids = outside.text("started")?.trim().split("\n").map(Number) ?? []
      expect(ids).toHaveLength(count)
      return ids.at(-1)!
    })
  const { path: directory } = await create()
  const first = await started(1)
  await call("POST", `${route}/reset`, { directory })
  // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it doesn't.
  // There is no polling, so the process must be gone by the time the answer arrives.
  expect(() => process.kill(first, 0)).toThrow("ESRCH")
  // The reset runs the start command again, which adds a second id. The removal then has to end
  // that one.
  const second = await started(2)
  await call("DELETE", route, { directory })
  expect(() => process.kill(second, 0)).toThrow("ESRCH")
})

describe("a removal", () => {
  it.each(["the main checkout", "inside"])("from %s takes folder, branch and instance", async (from) => {
    const { main, call, heard, create } = await project()
    const { path, write } = await create()
    // An untracked file, for which Git refuses to remove a worktree unless it is forced.
    write({ "new.txt": "" })
    expect((await client(from === "inside" ? path : main.path)("DELETE", route, { directory: path })).body).toBe(true)
    // Only "main" is left, so the branch went together with the folder.
    expect([existsSync(path), main.git("branch", "--format=%(refname:short)")]).toEqual([false, "main"])
    expect((await call("GET", "/project")).body.flatMap(({ sandboxes }: any) => sandboxes)).not.toContain(path)
    // Exactly one event: the instance of the removed folder is closed once, even when the request
    // itself came through it.
    await eventually(() => expect(heard("server.instance.disposed", path)).toHaveLength(1))
  })

  it("deletes no other folder, but what is left over among the project's worktrees", async () => {
    const { main, call, heard, create } = await project()
    const { path, text } = await create()
    const root = at(AbsolutePath.make(dirname(path)))
    const home = at(temporaryFolder({ "a.txt": "mine" }))
    // Lies among the worktrees but leads to a folder elsewhere, whose content must survive.
    symlinkSync(home.path, join(root.path, "link"))
    // A folder among the worktrees that Git knows nothing of, like the remains of a removal that
    // broke off.
    root.write({ "left/a.txt": "" })
    const remove = (directory: string) => client(path)("DELETE", route, { directory })

    // Folders inside a worktree, the folder that contains them all, and the link are refused just
    // like the main checkout.
    const others = [join(main.path, "src"), main.path, home.path, root.path, join(root.path, "link"), join(path, "src")]
    for (const directory of others) expect(await remove(directory)).toMatchObject(failure("WorktreeRemoveFailedError"))
    expect([main.text("src/a.txt"), text("src/a.txt"), home.text("a.txt")]).toEqual(["one", "one", "mine"])
    // A refused removal must not close the instance of the main checkout either.
    expect(heard("server.instance.disposed", main.path)).toEqual([])

    // The leftover is deleted. A folder that never existed counts as removed too, so repeating a
    // removal does no harm.
    for (const directory of [join(root.path, "left"), join(home.path, "missing")]) {
      expect([(await remove(directory)).body, existsSync(directory)]).toEqual([true, false])
    }
    // The real worktree is still listed after all these calls.
    expect((await call("GET", route)).body).toEqual([path])
  })

  it("keeps a locked worktree, and says why", async () => {
    const { main, call, create } = await project()
    const { path, text } = await create()
    // Git doesn't remove a locked worktree, and its reason has to reach the client.
    main.git("worktree", "lock", path)
    expect(await call("DELETE", route, { directory: path })).toMatchObject(
      failure("WorktreeRemoveFailedError", expect.stringContaining("locked")),
    )
    // The files must still be there, so the refusal has to come before anything is deleted.
    expect(text("src/a.txt")).toBe("one")
  })
})
