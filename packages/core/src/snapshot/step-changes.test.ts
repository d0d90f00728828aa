// The tools of a step and the user at work in the same folder, with snapshots that simply hold the texts of its files.
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "@effect/vitest"
import { Effect } from "effect"
import { temporaryFolder } from "../testing/git-repository.ts"
import * as RevertPlan from "./revert-plan.ts"
import * as StepChanges from "./step-changes.ts"

type Files = Readonly<Record<string, string>>

/**
 * Sets up a folder with the given files and one step at work in it. A snapshot is an entry of
 * `states`, so a revert can be read from there without touching the folder.
 */
const step = Effect.fnUntraced(function* (before: Files) {
  const folder = temporaryFolder(before)
  const states: Array<Files> = []
  const snapshots: StepChanges.Snapshots = {
    track: Effect.sync(() => {
      const files = readdirSync(folder).map((name) => [join(folder, name), readFileSync(join(folder, name), "utf8")])
      // `push` answers the new length, so the first id is "0". It has to be a string: the number 0
      // would pass for no snapshot.
      return `${states.push(Object.fromEntries(files)) - 1}`
    }),
    compare: (from, to) => {
      const [a, b] = [states[Number(from)]!, states[Number(to)]!]
      return Effect.succeed(Object.keys({ ...a, ...b }).filter((file) => a[file] !== b[file]))
    },
  }
  const first = yield* StepChanges.take(snapshots)
  const changes = new Map<number, StepChanges.Change>()
  // The other chat shares the folder and the opening snapshot, but its changes are not stored, so
  // `revert` leaves them out.
  const options = { snapshots, opening: Effect.succeed(first) }
  const { reportsOf, finish } = StepChanges.make({
    ...options,
    // Closing a change stores it again under the same number, which replaces the open one.
    store: (change, { index }) => Effect.sync(() => changes.set(index, change)),
  })
  const path = (name: string) => join(folder, name)
  return {
    ...reportsOf("call"),
    /** Another chat at work in the folder. */
    other: StepChanges.make({ ...options, store: () => Effect.void }).reportsOf("call"),
    path,
    save: (name: string, text: string) => Effect.sync(() => writeFileSync(path(name), text)),
    /** What a revert makes of the files, and how many snapshots there are. */
    revert: Effect.gen(function* () {
      yield* finish
      expect([...changes.values()].filter(({ open }) => open)).toEqual([])
      const same: RevertPlan.Same<string> = (from, to, files) =>
        Effect.map(snapshots.compare(from, to), (changed) => files.filter((file) => !changed.includes(file)))
      const plan = yield* RevertPlan.undoing([...changes.values()], same)
      return {
        files: Object.fromEntries(
          [...plan].map(([file, id]) => [file.slice(folder.length + 1), states[Number(id)]![file]]),
        ),
        count: states.length,
      }
    }),
  }
})

const beforeNow = Effect.sleep(50)

it.live("takes one more snapshot for files that nobody has touched since the first", () =>
  Effect.gen(function* () {
    const { willWrite, wrote, save, path, revert } = yield* beforeNow.pipe(Effect.andThen(step({ a: "1", b: "1" })))
    yield* willWrite(path("new"))
    yield* save("new", "2")
    wrote(path("new"))
    // The opening snapshot serves for the write, and `finish` takes the second. The file is
    // undefined because the first snapshot has none.
    expect(yield* revert).toEqual({ files: { new: undefined }, count: 2 })
  }),
)

it.live("brings back what each tool found, and nothing that only the user has changed", () =>
  Effect.gen(function* () {
    const before = {
      written: "1",
      refused: "1",
      ran: "1",
      asked: "1",
      between: "1",
      removed: "1",
      theirs: "1",
      both: "1",
    }
    const { willWrite, wrote, running, other, save, path, revert } = yield* step(before)
    // Saved after the opening snapshot, so `willWrite` takes a new one, and the revert gives
    // "saved" instead of "1".
    yield* save("written", "saved")
    yield* willWrite(path("written"))
    yield* save("written", "2")
    wrote(path("written"))
    // The user was faster, so the tool leaves the file alone.
    yield* willWrite(path("refused"))
    yield* save("refused", "saved")

    // The snapshot that `running` begins with already holds this text, so it is no change of the
    // command.
    yield* save("between", "saved")
    yield* running((pause) =>
      Effect.gen(function* () {
        yield* save("ran", "2")
        // The pause closes one change and begins another afterwards, so what is saved in between
        // belongs to neither.
        yield* pause(save("asked", "saved"))
        yield* Effect.sync(() => rmSync(path("removed")))
        // Both are noted as the other chat's with their change times. `theirs` keeps its time and
        // is left out.
        for (const name of ["theirs", "both"]) {
          yield* other.willWrite(path(name))
          yield* save(name, "2")
          other.wrote(path(name))
        }
        // The wait gives this write a later change time than the noted one, so `both` counts as
        // the command's own again.
        yield* Effect.andThen(Effect.sleep(20), save("both", "3"))
      }),
    )
    // The command's change is closed by now, and no tool has announced this file.
    yield* save("made", "saved")
    expect((yield* revert).files).toEqual({ written: "saved", ran: "1", removed: "1", both: "1" })
  }),
)
