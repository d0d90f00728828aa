// Which files the tools of a step change, each change with a snapshot that has them as the tools found them. The user and
// other chats work in the same folder meanwhile, and a revert must not take their work back. Both generations of sessions
// keep these changes, each in records of its own.
import { basename, dirname, join } from "node:path"
import { Effect, Exit, Semaphore } from "effect"
import * as MovedIn from "../git/moved-in.ts"
import * as EndNote from "../util/end-note.ts"
import { realOrGiven } from "../util/real-path.ts"
import { isTouchedSince } from "../util/touched.ts"
import * as BesideCommands from "./beside-commands.ts"

/** A snapshot, and when its taking began: it holds whatever was saved before then. */
export interface Taken {
  readonly snapshot: string
  readonly time: number
}

export interface Change {
  readonly snapshot: string
  /** Has the files as the tools left them. */
  readonly until?: string | undefined
  /** Those that have changed since. Absolute. */
  readonly files: ReadonlyArray<string>
  /**
   * Stored before tools act, and gone when they are done: they may change the files or, if `any`, others too. With `until`,
   * only the files are still to be listed.
   */
  readonly open?: { readonly any: boolean; readonly server: string } | undefined
}

export interface Snapshots {
  /** Nothing where none can be taken. */
  readonly track: Effect.Effect<string | undefined>
  /** The files that differ between two snapshots. */
  readonly compare: (from: string, to: string) => Effect.Effect<ReadonlyArray<string>>
}

type Pause = <A, E, R>(question: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>

/** How tools tell what they change. */
export interface Reports {
  /** Run before files are written or deleted. It may wait for a snapshot. */
  readonly willWrite: (...paths: ReadonlyArray<string>) => Effect.Effect<void>
  /** A file that was announced, but never reported here, has not been changed. */
  readonly wrote: (...paths: ReadonlyArray<string>) => void
  /**
   * Runs what may change any file, such as a command: whatever changes until its end counts as its own, except while it
   * pauses for a question to the user.
   */
  readonly running: <A, E, R>(work: (pause: Pause) => Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
}

/** For calls that belong to no step. */
export const unfollowed: Reports = {
  willWrite: () => Effect.void,
  wrote: () => {},
  running: (work) => work((question) => question),
}

const real = (path: string) => Effect.promise(() => realOrGiven(path))

/** The entry of its folder that a path names, which may itself be a link. */
const entryOf = (path: string) => Effect.map(real(dirname(path)), (folder) => join(folder, basename(path)))

/** Writing changes the file that a link leads to, and deleting the link itself. */
const entriesOf = (path: string) => Effect.all([entryOf(path), real(path)])

const among = (entries: ReadonlySet<string>, files: ReadonlyArray<string>) => {
  // A command may have changed tens of thousands of files meanwhile. Only those of the same name need a look.
  const names = new Set(Array.from(entries, (entry) => basename(entry)))
  const candidates = files.filter((file) => names.has(basename(file)))
  return Effect.filter(candidates, (file) => Effect.map(entryOf(file), (entry) => entries.has(entry)))
}

export const take = ({ track }: Pick<Snapshots, "track">): Effect.Effect<Taken | undefined> =>
  Effect.suspend(() => {
    const time = Date.now()
    return Effect.map(track, (snapshot) => (snapshot ? { snapshot, time } : undefined))
  })

interface Announced {
  readonly entries: ReadonlyArray<string>
  isWritten: boolean
}

/** The changes since one snapshot. */
interface Stage {
  readonly callID: string
  readonly index: number
  readonly snapshot: string
  /** The files that tools have announced, by their paths; undefined for what may change any file. */
  readonly announced: Map<string, Announced> | undefined
  readonly others?: BesideCommands.Others | undefined
  /** Ends what was begun for the files that tools have announced. */
  readonly recorded: Array<() => void>
  isOpen: boolean
}

interface Options {
  readonly snapshots: Snapshots
  /** Gives the snapshot with which the step begins. */
  readonly opening: Effect.Effect<Taken | undefined>
  /** Takes each change of the step under its number: before tools act, and when they are done. */
  readonly store: (change: Change, place: Pick<Stage, "callID" | "index">) => Effect.Effect<unknown>
}

export const make = ({ snapshots, opening, store }: Options) => {
  const stages: Array<Stage> = []
  // The tools of a step run side by side.
  const announcing = Semaphore.makeUnsafe(1)
  let latest: Taken | undefined
  let changedAt = Number.NEGATIVE_INFINITY
  let isUnrecorded = false

  const track = Effect.gen(function* () {
    const taken = yield* take(snapshots)
    if (taken && taken.time >= (latest?.time ?? 0)) latest = taken
    return taken
  })

  const begin = (callID: string, snapshot: string, { announced, others }: Pick<Stage, "announced" | "others">) => {
    const stage: Stage = { callID, index: stages.length, snapshot, announced, others, recorded: [], isOpen: true }
    stages.push(stage)
    return stage
  }

  const storeOpen = (stage: Stage) => {
    const { snapshot, announced } = stage
    const files = new Set([...(announced?.values() ?? [])].flatMap(({ entries }) => entries))
    const open = { any: announced === undefined, server: EndNote.ownName() }
    return store({ snapshot, files: [...files], open }, stage)
  }

  /** A change stays open where the files can't be looked at. */
  const close = Effect.fnUntraced(function* (stage: Stage, until: Taken | undefined) {
    const { announced, others } = stage
    if (others) BesideCommands.end(others)
    for (const end of stage.recorded.splice(0)) end()
    if (!stage.isOpen || !until) return
    stage.isOpen = false
    const changed = yield* snapshots.compare(stage.snapshot, until.snapshot)
    const written = [...(announced?.values() ?? [])].flatMap((file) => (file.isWritten ? file.entries : []))
    const foreign = others?.size ? yield* among(BesideCommands.untouched(others), changed) : []
    const files = announced
      ? yield* among(new Set(written), changed)
      : changed.filter((file) => !foreign.includes(file))
    yield* store({ snapshot: stage.snapshot, until: until.snapshot, files }, stage)
  })

  const beginRunning = Effect.fnUntraced(function* (callID: string) {
    yield* opening
    const others = BesideCommands.begin()
    const forget = Effect.sync(() => BesideCommands.end(others))
    const taken = yield* Effect.onInterrupt(track, () => forget)
    changedAt = Date.now()
    if (!taken) {
      isUnrecorded = true
      return yield* Effect.as(forget, undefined)
    }
    const stage = begin(callID, taken.snapshot, { announced: undefined, others })
    yield* storeOpen(stage)
    return stage
  })

  /** Does nothing when the step is over already, since it has closed all changes. */
  const endRunning = (stage: Stage | undefined) =>
    Effect.suspend(() => (stage?.isOpen ? Effect.flatMap(track, (until) => close(stage, until)) : Effect.void))

  const reportsOf = (callID: string): Reports => ({
    willWrite: Effect.fnUntraced(function* (...paths) {
      const unknown = paths.filter((path) => !stages.some(({ announced }) => announced?.get(path)?.isWritten))
      if (unknown.length > 0) {
        latest ??= yield* opening
        const known = latest
        const isBehind = !known || (yield* Effect.promise(() => isTouchedSince(unknown, known.time)))
        const from = isBehind ? yield* track : known
        if (!from) return
        const found = yield* Effect.forEach(unknown, entriesOf)
        const last = stages.at(-1)
        const isSame = last?.isOpen && last.announced && last.snapshot === from.snapshot
        const stage = isSame ? last : begin(callID, from.snapshot, { announced: new Map() })
        for (const [index, entries] of found.entries()) {
          stage.announced?.set(unknown[index]!, { entries, isWritten: false })
        }
        stage.recorded.push(MovedIn.announce(found.flat()))
        yield* storeOpen(stage)
      }
      changedAt = Date.now()
    }, announcing.withPermit),

    wrote: (...paths) => {
      for (const path of paths) {
        const file = stages.findLast(({ announced }) => announced?.has(path))?.announced?.get(path)
        if (!file) continue
        file.isWritten = true
        BesideCommands.wrote(
          file.entries,
          stages.map(({ others }) => others),
        )
      }
      changedAt = Date.now()
    },

    running: Effect.fnUntraced(function* (work) {
      let stage = yield* beginRunning(callID)
      const resume = Effect.map(beginRunning(callID), (next) => {
        stage = next
      })
      const pause: Pause = (question) =>
        Effect.andThen(
          Effect.suspend(() => endRunning(stage)),
          // Nobody goes on after an interruption.
          Effect.onExit(question, (exit) => (Exit.hasInterrupts(exit) ? Effect.void : resume)),
        )
      return yield* Effect.ensuring(
        work(pause),
        Effect.suspend(() => endRunning(stage)),
      )
    }),
  })

  /** Whether the step has changed nothing since its latest snapshot. */
  const isCurrent = () => latest !== undefined && latest.time > changedAt && !stages.some(isRunning)

  return {
    /** For one call of a tool. */
    reportsOf,

    /** Completes the changes. Gives the snapshot with which the step ends: one that has changed no file ends where it began. */
    finish: Effect.gen(function* () {
      latest ??= yield* opening
      if (stages.length === 0) return latest
      const until = isCurrent() ? latest : yield* track
      yield* Effect.forEach(stages, (stage) => close(stage, until))
      return until
    }),

    /** Whether something has run that no snapshot precedes, as on a full disk: nobody knows what it has changed. */
    isUnrecorded: () => isUnrecorded,

    /** The latest snapshot, unless the step has changed files since. */
    closing: () => (isCurrent() ? latest : undefined),
  }
}

const isRunning = ({ isOpen, announced }: Stage) => isOpen && !announced

/**
 * What a change comes to that a killed server has left behind. Of an open one that is all that had changed by then, and as
 * `kept` what has been saved since. Gives nothing where the files can't be looked at.
 */
export const settle = Effect.fnUntraced(function* ({ snapshot, until, files, open }: Change, snapshots: Snapshots) {
  if (!open) return { files, kept: [] }
  if (until) return { files: yield* snapshots.compare(snapshot, until), kept: [] }
  const recorded = MovedIn.announce(files)
  const now = yield* Effect.ensuring(snapshots.track, Effect.sync(recorded))
  if (!now) return undefined
  const changed = yield* snapshots.compare(snapshot, now)
  const own = open.any ? changed : yield* among(new Set(files), changed)
  const end = yield* Effect.promise(() => EndNote.timeOf(open.server))
  const isSaved = (file: string) =>
    end === undefined ? Effect.succeed(open.any) : Effect.promise(() => isTouchedSince([file], end))
  const kept = new Set(yield* Effect.filter(own, isSaved))
  return { files: own.filter((file) => !kept.has(file)), kept: [...kept] }
})
