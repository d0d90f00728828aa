/*
 * Runs the directory service on top of the database service in one long scenario: a project row,
 * then /b under changing strategies, then /a and /old for the order of the list, and at last the
 * removals and the deletion of the project. Each step relies on the rows that the earlier ones
 * left behind, so steps can't be moved or dropped on their own.
 */
import { expect, layer } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { eq } from "drizzle-orm"
import { Effect, Exit } from "effect"
import * as Database from "../database.ts"
import { compile, group } from "../effect/layer-node.ts"
import * as ProjectDirectories from "./directories.ts"
import { ProjectDirectoryTable, ProjectTable } from "./sql.ts"

const projectID = ProjectID.make("p")
const at = (directory: string) => ({ projectID, directory: AbsolutePath.make(directory) })

layer(compile(group([Database.node, ProjectDirectories.node])))((it) => {
  it.effect("keeps a project's directories until the project is deleted", () =>
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const directories = yield* ProjectDirectories.Service
      // The project has no row yet, so the foreign key refuses the directory, and `create` turns
      // that failure into a defect.
      expect(Exit.hasDies(yield* Effect.exit(directories.create(at("/a"))))).toBe(true)
      yield* db.insert(ProjectTable).values({ id: projectID, worktree: AbsolutePath.make("/a"), sandboxes: [] })

      expect(yield* directories.create(at("/b"))).toBe(true)
      // Each case starts from what the one before it stored. With "y" stored, "z" without a
      // behavior changes nothing; a replacement without a strategy then clears "y".
      for (const [strategy, behavior, changed, stored] of [
        ["x", "ignore", false, undefined],
        [undefined, "replace", false, undefined],
        ["x", "replace", true, "x"],
        ["x", "replace", false, "x"],
        ["y", "replace", true, "y"],
        ["z", undefined, false, "y"],
        [undefined, "replace", true, undefined],
      ] as const) {
        expect(yield* directories.create({ ...at("/b"), strategy, behavior })).toBe(changed)
        expect((yield* directories.get(at("/b")))?.strategy).toBe(stored)
      }

      yield* directories.create({ ...at("/a"), strategy: "x" })
      yield* directories.create(at("/old"))
      // Fixed times make the order certain: /a and /b tie at 2 and are sorted by name, /old
      // follows with 1.
      yield* db.update(ProjectDirectoryTable).set({ time_created: 2 })
      yield* db
        .update(ProjectDirectoryTable)
        .set({ time_created: 1 })
        .where(eq(ProjectDirectoryTable.directory, at("/old").directory))
      expect(yield* directories.list(projectID)).toEqual([
        { directory: "/a", strategy: "x" },
        { directory: "/b" },
        { directory: "/old" },
      ])

      expect([yield* directories.remove(at("/b")), yield* directories.remove(at("/b"))]).toEqual([true, false])
      expect([yield* directories.contains(at("/a")), yield* directories.contains(at("/b"))]).toEqual([true, false])
      // Only the project is deleted here; its remaining directories, /a and /old, go with it by
      // the cascade of the foreign key.
      yield* db.delete(ProjectTable)
      expect(yield* directories.list(projectID)).toEqual([])
    }),
  )
})
