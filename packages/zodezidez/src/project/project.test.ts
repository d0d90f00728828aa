/*
 * Exercises the project service against real Git repositories in temporary folders, with a fresh
 * in-memory database for each run. Most tests open a directory, change its repository or record,
 * and open it again, then compare the returned project with the rows in the database. Identity
 * changes get the closest look: which sessions, permissions and directories follow a repository to
 * its new project, and which stay behind with another clone. Later tests cover turning a plain
 * directory into a repository, finding an icon, and the listener that marks a project as
 * initialised while its instance lives.
 */
import { existsSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import { compile, group } from "@zodezidez/core/effect/layer-node"
import * as EventV2 from "@zodezidez/core/event"
import { PermissionTable } from "@zodezidez/core/permission/sql"
import { ProjectDirectoryTable, ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import { at, repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { WorkspaceTable } from "@zodezidez/core/workspace/sql"
import type { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { eq } from "drizzle-orm"
import { Effect, Schema } from "effect"
import { describe, expect } from "vitest"
import { type Frame, GlobalBus } from "../bus/global.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { isOwn } from "./identity-change.ts"
import * as Project from "./project.ts"

const nodes = group([Database.node, EventV2Bridge.node, Project.node])

/**
 * Suspending puts the compile step inside each run, and the in-memory path replaces the usual
 * database, so rows from one test don't turn up in another.
 */
const withProjects = <A, E>(test: Effect.Effect<A, E, Database.Service | EventV2Bridge.Service | Project.Service>) =>
  Effect.suspend(() => Effect.provide(test, compile(nodes, [[Database.node, Database.layerFromPath(":memory:")]])))

const origin = (name: string) => ["remote", "add", "origin", `https://example.com/${name}.git`] as const

/**
 * The update time is fixed at 2, so that later expectations can tell whether moving a session to
 * another project touched it.
 */
const insertSession = Effect.fnUntraced(function* (id: string, project: ProjectID, directory: string) {
  const { db } = yield* Database.Service
  const fixed = { slug: "", title: "", version: "", time_created: 1, time_updated: 2 }
  yield* db.insert(SessionTable).values({ id: SessionID.make(id), project_id: project, directory, ...fixed })
})

/**
 * Gives the pair of project and update time, or two undefined values when there is no such
 * session.
 */
const projectOf = Effect.fnUntraced(function* (session: string) {
  const { db } = yield* Database.Service
  const row = yield* db
    .select()
    .from(SessionTable)
    .where(eq(SessionTable.id, SessionID.make(session)))
    .get()
  return [row?.project_id, row?.time_updated]
})

const open = (directory: string) => Effect.flatMap(Project.Service, (service) => service.fromDirectory(directory))

describe("the project of a directory", () => {
  it.effect("is the global one outside of repositories, and in those without an identity", () =>
    withProjects(
      Effect.gen(function* () {
        // With neither version control nor an identity, both the worktree and the sandbox fall
        // back to the root of the file system.
        const outside = yield* open(temporaryFolder())
        expect(outside).toEqual({ project: expect.objectContaining({ id: "global", worktree: "/" }), sandbox: "/" })
        expect(outside.project.vcs).toBeUndefined()
        const empty = repository()
        // The session carries exactly the repository's path, since sessions of the global project
        // are claimed by equal directory and not by prefix.
        yield* insertSession("ses_1", ProjectID.global, empty.path)
        // A repository without commits has version control but no identity yet, so it shares the
        // global record while the worktree is its own folder instead of "/".
        expect(yield* open(empty.path)).toMatchObject({
          project: { id: "global", worktree: empty.path, vcs: "git" },
          sandbox: empty.path,
        })
        // Nothing is stored in the repository for the global project; an identity there has to be
        // one of its own.
        expect(existsSync(join(empty.path, ".git/zodezidez"))).toBe(false)

        // The first commit supplies the identity. It is the sole commit here, so HEAD is also the
        // root commit that the id is compared with.
        empty.git("commit", "--allow-empty", "--quiet", "--message", "first")
        const { project } = yield* open(empty.path)
        expect(project).toMatchObject({ id: empty.git("rev-parse", "HEAD"), worktree: empty.path })
        // The session inserted under the global project has been claimed by the open that gave the
        // directory its own project.
        expect((yield* projectOf("ses_1"))[0]).toBe(project.id)
        expect(readFileSync(join(empty.path, ".git/zodezidez"), "utf8")).toBe(project.id)
      }),
    ),
  )

  it.effect("collects the working trees that exist, and leaves alone what others wrote", () =>
    withProjects(
      Effect.gen(function* () {
        const service = yield* Project.Service
        const main = repository({ "src/a": "" })
        // Both linked trees share the Git folder of the main one and therefore resolve to the same
        // project.
        const [linked, lost] = [join(temporaryFolder(), "linked"), join(temporaryFolder(), "lost")] as const
        main.git("worktree", "add", "--quiet", linked)
        main.git("worktree", "add", "--quiet", lost)
        const { id } = (yield* open(join(main.path, "src"))).project
        // Run together to show that no write is lost: the two opens read and extend the list of
        // sandboxes inside a transaction, and the update sets other columns.
        yield* Effect.all(
          [open(lost), open(linked), service.update({ projectID: id, name: "mine", icon: { url: "found" } })],
          { concurrency: "unbounded" },
        )
        // The folder is deleted behind Git's back, so the record still lists it until the next
        // open checks which sandboxes exist.
        rmSync(lost, { recursive: true })
        // Only the colour is given; the url "found" from the earlier update has to survive, as the
        // expectation below shows.
        yield* service.update({ projectID: id, icon: { color: "red" } })
        const { project, sandbox } = yield* open(linked)
        expect(sandbox).toBe(linked)
        expect(project).toMatchObject({
          id,
          worktree: main.path,
          name: "mine",
          icon: { url: "found", color: "red" },
          sandboxes: [linked],
        })
        // Adding the same path twice must leave one entry.
        yield* service.addSandbox(id, "/a")
        yield* service.addSandbox(id, "/a")
        // The record lists paths as they were stored, so the nonexistent "/a" is in it, while the
        // sandboxes method filters for directories on disk.
        expect((yield* service.get(id))?.sandboxes).toEqual([linked, "/a"])
        expect(yield* service.sandboxes(id)).toEqual([linked])
        yield* service.removeSandbox(id, "/a")
        expect((yield* service.list()).map(({ sandboxes }) => sandboxes)).toEqual([[linked]])

        const missing = ProjectID.make("missing")
        // An unknown project is a typed failure for an update, which flip can turn into a value.
        // For a sandbox it is a defect, so the next line has to look at the exit.
        expect(yield* Effect.flip(service.update({ projectID: missing }))).toMatchObject({ projectID: missing })
        expect(yield* Effect.exit(service.addSandbox(missing, "/a"))).toMatchObject({ _tag: "Failure" })
      }),
    ),
  )

  it.effect("takes everything along when the repository's identity changes", () =>
    withProjects(
      Effect.gen(function* () {
        const { db } = yield* Database.Service
        const service = yield* Project.Service
        const { path, git } = repository({ a: "" })
        const { id } = (yield* open(path)).project
        yield* service.update({ projectID: id, name: "mine" })
        // This directory lies outside the repository. The session still moves, because no other
        // clone is left to keep the old project.
        yield* insertSession("ses_1", id, "/elsewhere")
        yield* db.insert(WorkspaceTable).values({ id: WorkspaceID.make("wrk_1"), type: "worktree", project_id: id })
        yield* db.insert(PermissionTable).values({ id: "per_1", project_id: id, action: "bash", resource: "ls *" })

        // Adding a remote called origin changes what the repository's identity is derived from, so
        // the next open finds a new id beside the previous one.
        git(...origin("a"))
        const { project } = yield* open(path)
        expect(project).toMatchObject({ name: "mine", worktree: path })
        expect(project.id).not.toBe(id)
        // The old record is gone, not merely joined by a new one.
        expect((yield* db.select().from(ProjectTable)).map((row) => row.id)).toEqual([project.id])
        // The 2 shows that the move kept the session's update time.
        expect(yield* projectOf("ses_1")).toEqual([project.id, 2])
        for (const table of [WorkspaceTable, PermissionTable, ProjectDirectoryTable]) {
          expect((yield* db.select().from(table)).map((row) => row.project_id)).toEqual([project.id])
        }
      }),
    ),
  )

  it.effect("stays what it was for another clone, whose sessions are not touched", () =>
    withProjects(
      Effect.gen(function* () {
        const { db } = yield* Database.Service
        const first = repository({ a: "" })
        first.git(...origin("shared"))
        const second = at(join(temporaryFolder(), "clone") as AbsolutePath)
        first.git("clone", "--quiet", first.path, second.path)
        // Git has set the clone's origin to the local path of the first repository. Giving it the
        // same address as the first makes both resolve to one project.
        second.git("remote", "set-url", "origin", "https://example.com/shared.git")
        const linked = join(temporaryFolder(), "linked")
        first.git("worktree", "add", "--quiet", linked)

        const { id } = (yield* open(first.path)).project
        yield* open(linked)
        // The second clone differs from the worktree already recorded, so it is listed as a
        // sandbox just like the linked tree.
        expect((yield* open(second.path)).project).toMatchObject({ id, sandboxes: [linked, second.path] })
        yield* insertSession("ses_first", id, join(first.path, "src"))
        yield* insertSession("ses_linked", id, linked)
        yield* insertSession("ses_second", id, second.path)
        // This path lies in neither clone, so it can't be attributed to the one that leaves and
        // stays with the old project.
        yield* insertSession("ses_lost", id, "/lost")

        first.git("remote", "set-url", "origin", "https://example.com/fork.git")
        // Opening the linked tree moves the whole repository it belongs to, including the main
        // working tree, which becomes the worktree of the new project.
        const { project } = yield* open(linked)
        expect(project).toMatchObject({ worktree: first.path, sandboxes: [linked] })
        expect(project.id).not.toBe(id)
        expect(yield* projectOf("ses_first")).toEqual([project.id, 2])
        expect(yield* projectOf("ses_linked")).toEqual([project.id, 2])
        expect(yield* projectOf("ses_second")).toEqual([id, 2])
        expect(yield* projectOf("ses_lost")).toEqual([id, 2])
        // The old project's worktree was the first repository, which has left. The second clone
        // takes that place and so disappears from the sandboxes.
        expect(yield* Effect.flatMap(Project.Service, (service) => service.get(id))).toMatchObject({
          worktree: second.path,
          sandboxes: [],
        })
        // The first repository's main folder has no row under either id at this point; under the
        // new one there is just the directory that was opened.
        const directories = yield* db.select().from(ProjectDirectoryTable)
        expect(directories.map((row) => [row.project_id, row.directory])).toEqual([
          [id, second.path],
          [project.id, linked],
        ])

        // The last clone that leaves takes the rest along.
        second.git("remote", "set-url", "origin", "https://example.com/fork.git")
        yield* open(second.path)
        expect(yield* projectOf("ses_lost")).toEqual([project.id, 2])
        expect((yield* db.select().from(ProjectTable)).map((row) => row.id)).toEqual([project.id])
      }),
    ),
  )

  // A path belongs to the repository when it is the root or below it, by whole path segments:
  // "/a/src" does, "/ab" doesn't. A repository nested inside takes its own paths away, and an
  // empty or null directory belongs to none.
  it.each([
    ["/a", true],
    ["/a/src", true],
    ["/ab", false],
    ["/a/vendor/b/src", false],
    ["/c", false],
    ["", false],
    [null, false],
  ])("%j lies in the repository at /a with another one inside: %s", (directory, expected) => {
    const repositories = { own: ["/a"], others: ["/a/vendor/b"] } as unknown as Parameters<typeof isOwn>[0]
    expect(isOwn(repositories, directory)).toBe(expected)
  })
})

it.effect("a plain directory becomes a repository", () =>
  withProjects(
    Effect.gen(function* () {
      const service = yield* Project.Service
      const directory = temporaryFolder()
      const { project } = yield* open(directory)
      const changed = yield* service.initGit({ directory, project })
      // Git is there now but no commit is, so the id is still the global one.
      expect(changed).toMatchObject({ id: "global", vcs: "git", worktree: directory })
      // A project that already has Git is handed back as the same object before the directory is
      // looked at, so the missing path does no harm.
      expect(yield* service.initGit({ directory: "/missing", project: changed })).toBe(changed)
      // The earlier project value has no version control, so this call really tries to run Git in
      // the missing folder and dies.
      const failed = yield* Effect.exit(service.initGit({ directory: "/missing", project }))
      expect(String(failed)).toContain("Failed to initialize git repository")
    }),
  ),
)

it.effect("the shortest favicon becomes the icon, unless there is one", () =>
  withProjects(
    Effect.gen(function* () {
      const service = yield* Project.Service
      // Shortest refers to the path, not the content: "web/favicon.svg" has 15 characters against
      // 25, although its content is the longer of the two.
      const { path } = repository({ "public/assets/favicon.ico": "long", "web/favicon.svg": "<svg/>" })
      const { project } = yield* open(path)
      const announced: Array<unknown> = []
      const listen = ({ directory, payload }: Frame) => announced.push([directory, payload])
      // Listening starts after the open, whose own announcement would otherwise be counted too.
      GlobalBus.on("event", listen)
      yield* service.discover(project)
      GlobalBus.off("event", listen)
      const icon = { url: `data:image/svg+xml;base64,${Buffer.from("<svg/>").toString("base64")}` }
      expect((yield* service.get(project.id))?.icon).toEqual(icon)
      expect(announced).toEqual([
        ["global", expect.objectContaining({ type: "project.updated", properties: expect.objectContaining({ icon }) })],
      ])
      yield* service.discover({ ...project, icon: { override: "mine" } })
      expect(announced).toHaveLength(1)
    }),
  ),
)

it.effect("the init command of the instance marks its project as initialised, until the instance is disposed", () =>
  withProjects(
    Effect.gen(function* () {
      const service = yield* Project.Service
      const events = yield* EventV2Bridge.Service
      const Executed = EventV2.define({ type: "command.executed", schema: { name: Schema.String } })
      const { path } = repository({ a: "" })
      const { project } = yield* open(path)
      const instance = { directory: path, worktree: path, project }
      // Publishes as if from an instance in the given directory, which is what the listener
      // compares with its own.
      const run = (name: string, directory: string = path) =>
        Effect.provideService(events.publish(Executed, { name }), InstanceRef, { ...instance, directory })
      // This is a description of a read, not its result, so each yield below asks the database
      // again.
      const initialized = Effect.map(service.get(project.id), (current) => current?.time.initialized)

      yield* Effect.provideService(service.init(), InstanceRef, instance)
      // Neither another command in this instance nor the right command in another directory may
      // mark the project.
      yield* run("review")
      yield* run("init", "/other")
      expect(yield* initialized).toBeUndefined()
      yield* run("init")
      const first = yield* initialized
      expect(first).toBeGreaterThan(0)

      // Disposing the instance has to remove its listener, so the last command must go unheard.
      yield* Effect.promise(() => disposeInstance(path))
      // The clock has to move on, or a second write within the same millisecond would look like no
      // write.
      yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 2)))
      yield* run("init")
      expect(yield* initialized).toBe(first)
    }),
  ),
)
