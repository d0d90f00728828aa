// Remembers what a revert does to a project's files until the session's record tells of it. One that was cut short, as by a
// killed server, is taken back before the session's next work: then it can be run again as if it had never begun.
import { mkdir, readFile, rm } from "node:fs/promises"
import { join, resolve } from "node:path"
import { Effect } from "effect"
import { Path } from "../global.ts"
import * as Hash from "../util/hash.ts"
import { unlessMissing } from "../util/missing.ts"
import * as ReplaceFiles from "../util/replace-files.ts"
import { writeAtomic } from "../util/write-atomic.ts"
import * as ReplaceTexts from "./replace-texts.ts"
import type { Plan, Same } from "./revert-plan.ts"

/** What is about to change. */
export interface Changes<Path extends string> {
  /** The files as they are before; nothing where there are no snapshots. */
  readonly snapshot?: string | undefined
  /** What each of them is to become. */
  readonly plan: Plan<Path>
  /** Those of which no snapshot tells, in a folder of the project. */
  readonly texts?: { readonly root: string; readonly replacements: ReadonlyArray<ReplaceTexts.Replacement> } | undefined
}

interface Begun<Path extends string> extends Omit<Changes<Path>, "plan"> {
  readonly plan: ReadonlyArray<readonly [Path, string]>
  readonly record: string
}

interface Files<Path extends string, E, R> {
  /** Where the paths of a plan begin that are not absolute. */
  readonly root: string
  readonly track: Effect.Effect<string | undefined, never, R>
  readonly same: Same<Path, R>
  readonly restore: (plan: Plan<Path>) => Effect.Effect<unknown, E, R>
}

const folder = join(Path.data, "reverts")
const fileOf = (sessionID: string) => join(folder, `${sessionID}.json`)
const nameOf = (record: unknown) => Hash.fast(JSON.stringify(record ?? null))

const attempt = <A>(run: () => Promise<A>) => Effect.tryPromise({ try: run, catch: (cause) => cause as Error })

/** Before the first file changes. `record` is what the session's record says of reverts until then. */
export const begin = <Path extends string>(sessionID: string, record: unknown, { plan, ...more }: Changes<Path>) =>
  attempt(async () => {
    const begun: Begun<Path> = { ...more, plan: [...plan], record: nameOf(record) }
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeAtomic(fileOf(sessionID), JSON.stringify(begun))
  })

/** Once the record tells of it. */
export const end = (sessionID: string) =>
  Effect.catch(
    attempt(() => rm(fileOf(sessionID), { force: true })),
    (error) => Effect.logWarning("failed to forget a revert", { sessionID, error }),
  )

/** Puts files back to what they were before a revert that was cut short, but for those that somebody has changed since. */
export const takeBack = Effect.fnUntraced(function* <Path extends string, E, R>(
  sessionID: string,
  record: unknown,
  { root, track, same, restore }: Files<Path, E, R>,
) {
  const text = yield* attempt(() => unlessMissing(readFile(fileOf(sessionID), "utf8")))
  if (text === undefined) return
  const begun: Begun<Path> = JSON.parse(text)
  if (begun.record !== nameOf(record)) return yield* end(sessionID)

  const { snapshot, plan, texts } = begun
  if (snapshot && plan.length > 0) {
    const now = yield* track
    if (!now) return yield* Effect.fail(new Error("The files of a revert that was cut short can't be looked at"))
    const paths = Map.groupBy(plan, ([, wanted]) => wanted)
    const changed = yield* Effect.forEach(paths, ([wanted, files]) => {
      const names = files.map(([path]) => path)
      return same(wanted, now, names)
    })
    yield* restore(new Map(changed.flat().map((path) => [path, snapshot])))
    const places = plan.map(([path]) => resolve(root, path))
    yield* attempt(() => ReplaceFiles.sweep(root, places))
  }
  if (texts) {
    const back = texts.replacements.map(({ from, to, ...file }) => ({ ...file, from: to, to: from }))
    const failed = yield* attempt(() => ReplaceTexts.replace(texts.root, back))
    if (failed.length > 0) return yield* Effect.fail(new Error(`Failed to restore ${failed.slice(0, 10).join(", ")}`))
    const places = back.map(({ file }) => file)
    yield* attempt(() => ReplaceFiles.sweep(texts.root, places))
  }
  yield* end(sessionID)
})
