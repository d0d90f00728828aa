/*
 * Runs the copy service against real Git worktrees and a database. `run` builds the services with
 * a fixed location and a recorder in place of the event service, `world` sets up a repository
 * recorded as a project, and the test receives both. The tests then change things through the
 * service or behind its back, with Git and plain file calls, and compare the disk, the recorded
 * directories and the published events.
 */
import { existsSync, mkdirSync, rmSync } from "node:fs"
import { basename, join } from "node:path"
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Effect, Logger } from "effect"
import { expect, vi } from "vitest"
import * as Database from "../database.ts"
import { compile, group } from "../effect/layer-node.ts"
import { at, repository, temporaryFolder } from "../testing/git-repository.ts"
import { locationAt, recordEvents } from "../testing/location.ts"
import * as ProjectCopy from "./copy.ts"
import * as ProjectDirectories from "./directories.ts"
import { ProjectTable } from "./sql.ts"

const projectID = ProjectID.global
const strategy = ProjectCopy.StrategyID.make("git_worktree")

/** A recorded project, and a folder for its copies that does not exist yet. */
const world = Effect.gen(function* () {
  const main = repository({ "a.txt": "one" })
  const { db } = yield* Database.Service
  const copies = yield* ProjectCopy.Service
  const directories = yield* ProjectDirectories.Service
  yield* db.delete(ProjectTable)
  yield* db.insert(ProjectTable).values({ id: projectID, worktree: main.path, sandboxes: [] })
  // Recorded without a strategy, which marks it as an original: copies may be made from it, and
  // `remove` must refuse it.
  yield* directories.create({ projectID, directory: main.path })
  const parent = AbsolutePath.make(join(temporaryFolder(), "copies"))
  const place = (name: string) => AbsolutePath.make(join(parent, name))
  const create = (input: Partial<ProjectCopy.CreateInput> = {}) =>
    copies.create({ projectID, strategy, sourceDirectory: main.path, directory: parent, ...input })
  // An effect, not a value, so each use reads the rows anew. Originals appear with `undefined` as
  // their strategy.
  const known = Effect.map(directories.list(projectID), (rows) =>
    Object.fromEntries(rows.map((row) => [row.directory, row.strategy])),
  )
  return { main, copies, directories, parent, place, create, known }
})

const run = <A, E>(
  test: (given: Effect.Success<typeof world>, events: ReadonlyArray<unknown>) => Effect.Effect<A, E>,
) => {
  const { events, replacement } = recordEvents()
  const services = compile(group([ProjectCopy.node, ProjectDirectories.node, Database.node]), [
    locationAt("/here"),
    replacement,
  ])
  return Effect.provide(
    Effect.flatMap(world, (given) => test(given, events)),
    services,
  )
}

it.live("numbers copies of one name, and follows what others make and delete", () =>
  run(
    Effect.fnUntraced(function* ({ main, copies, place, create, known }, events) {
      const [fix, second, theirs] = [place("fix"), place("fix-2"), place("theirs")]
      // The elements are evaluated in order: the first call takes `fix`, the second finds it on
      // disk and moves on to `fix-2`.
      expect([yield* create({ name: "fix" }), yield* create({ name: "fix" })]).toEqual([
        { directory: fix },
        { directory: second },
      ])
      // Git prints no branch name when HEAD is detached.
      expect([at(fix).text("a.txt"), at(fix).git("branch", "--show-current")]).toEqual(["one", ""])

      // Only the folder goes; Git still lists the worktree, so `refresh` has to look at the disk.
      rmSync(fix, { recursive: true })
      main.git("worktree", "add", "--detach", theirs)
      expect(yield* copies.refresh({ projectID })).toEqual({ updated: [theirs], removed: [fix] })
      // The strict comparison requires the key of the original to be there, although its value is
      // `undefined`.
      expect(yield* known).toStrictEqual({ [main.path]: undefined, [second]: strategy, [theirs]: strategy })
      expect(yield* copies.refresh({ projectID })).toEqual({ updated: [], removed: [] })
      const event = { type: "project.directories.updated", data: { projectID }, location: { directory: "/here" } }
      // Two for the copies and one for the first refresh. The second refresh changed nothing and
      // so stays silent.
      expect(events).toEqual([event, event, event])
    }),
  ),
)

it.live("removes only copies, and those with changes only by force", () =>
  run(
    Effect.fnUntraced(function* ({ main, copies, create, known }, events) {
      const { directory } = yield* create()
      expect(basename(directory)).toMatch(/^[a-z]+-[a-z]+$/)
      at(directory).write({ "a.txt": "changed" })
      // `flip` makes the failure the result, so a removal that succeeded would fail the test.
      // Force does not help with an original.
      expect(yield* Effect.flip(copies.remove({ projectID, directory: main.path, force: true }))).toBeInstanceOf(
        ProjectCopy.InvalidDirectoryError,
      )
      expect(yield* Effect.flip(copies.remove({ projectID, directory, force: false }))).toMatchObject({
        forceRequired: true,
      })
      yield* copies.remove({ projectID, directory, force: true })
      // One event for the creation and one for the forced removal; the two refusals publish
      // nothing.
      expect([existsSync(directory), Object.keys(yield* known), events.length]).toEqual([false, [main.path], 2])
    }),
  ),
)

it.live("says why no copy can be made", () =>
  run(
    Effect.fnUntraced(function* ({ copies, directories, parent, place, create }) {
      const refusal = (input: Partial<ProjectCopy.CreateInput>) =>
        Effect.map(Effect.flip(create(input)), ({ message }) => message)
      const plain = temporaryFolder()
      expect(yield* refusal({ strategy: ProjectCopy.StrategyID.make("x") })).toBe(
        "Project copy strategy unavailable: x",
      )
      expect(yield* refusal({ sourceDirectory: plain })).toBe(`Project copy source not found: ${plain}`)
      // The strategy and the source are checked before anything is made on disk.
      expect(existsSync(parent)).toBe(false)
      yield* directories.create({ projectID, directory: plain })
      // Now that the folder is recorded it passes as a source, and it is the strategy that finds
      // no repository in it. By then the parent has been made, which the `mkdirSync` calls below
      // rely on.
      expect(yield* refusal({ sourceDirectory: plain })).toBe(`Project copy directory unavailable: ${plain}`)
      // The plain folder is on disk, so it stays recorded, and it adds no copies instead of
      // failing the refresh.
      expect(yield* copies.refresh({ projectID })).toEqual({ updated: [], removed: [] })
      // Takes all ten names, from `fix` and `fix-2` to `fix-10`, so the error names the last.
      for (let n = 1; n <= 10; n++) mkdirSync(place(n === 1 ? "fix" : `fix-${n}`))
      expect(yield* refusal({ name: "fix" })).toBe(`Project copy destination already exists: ${place("fix-10")}`)
      const again = copies.register({ id: strategy } as ProjectCopy.Strategy)
      expect(yield* Effect.flip(again)).toBeInstanceOf(ProjectCopy.DuplicateStrategyError)
    }),
  ),
)

it.live("refreshes the project when a location boots", () =>
  run(
    Effect.fnUntraced(function* ({ main, place, known }) {
      main.git("worktree", "add", "--detach", place("theirs"))
      const { events, replacement } = recordEvents()
      const booted = compile(ProjectCopy.refreshNode, [locationAt(main.path), replacement])
      // The refresh runs in a fiber of the layer's scope. Waiting for its event keeps that scope
      // open; ending earlier would interrupt the refresh.
      const announced = Effect.promise(() => vi.waitUntil(() => events.length > 0, { timeout: 20_000 }))
      yield* announced.pipe(Effect.provide(booted, { local: true }), Effect.provide(Logger.layer([])))
      // The path is given as an array because a string would be split at its dots.
      expect(yield* known).toHaveProperty([place("theirs")], strategy)
    }),
  ),
)
