/*
 * Checks the project record, its parts and its event against complete values, then against values
 * with one wrong field. The event takes the same two samples as the record because its schema is
 * built from `Info.fields`.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as Project from "./project.ts"
import { testRecords } from "./testing.ts"

const required = { id: "global", worktree: "/", time: { created: 0, updated: 1 }, sandboxes: [] }
const optional = { vcs: "git", name: "Some", icon: { color: "red" }, commands: { start: "npm install" } }

testRecords([
  ["a project", Project.Info, required, optional],
  ["a project's icon", Project.Icon, {}, { url: "data:,", override: "data:,x", color: "red" }],
  ["a project's times", Project.Time, { created: 0, updated: 1 }, { initialized: 2 }],
  ["the data of its event", Project.Event.Updated.data, required, optional],
])

// Each change replaces a whole top-level key, so `time` has to be given with both fields;
// otherwise the missing one would cause the failure, not the -1 or the 0.5.
it.each([{ vcs: "svn" }, { time: { created: -1, updated: 0 } }, { time: { created: 0, updated: 0.5 } }])(
  "rejects %j",
  (change) => {
    expect(() => Schema.decodeUnknownSync(Project.Info)({ ...required, ...change })).toThrow()
  },
)
