// Brings the documents of earlier versions into the store's layout, step by step. The number of steps that are done is
// kept beside the documents; a step that fails is tried again when the server next starts.
import { basename, dirname, join } from "node:path"
import type * as FSUtil from "@zodezidez/core/fs-util"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { NonNegativeInt } from "@zodezidez/schema/base"
import { Effect, type PlatformError, Schema } from "effect"
import type * as Git from "../git/index.ts"

type Failure = FSUtil.FileSystemError | PlatformError.PlatformError

/**
 * `read` takes the path of a file, as a glob gives it, while `write` takes a key: its parts become
 * directories below `root`, and the last one the name of the file without ".json".
 */
export interface Documents {
  readonly root: string
  readonly read: (path: string) => Effect.Effect<unknown, Failure>
  readonly write: (key: ReadonlyArray<string>, value: unknown) => Effect.Effect<void, Failure>
}

/**
 * A step that fails halfway is run again from its beginning, so it has to cope with documents that
 * it has already written.
 */
type Step = (documents: Documents, fs: FSUtil.Interface, git: Git.Interface) => Effect.Effect<void, Failure>

const hasID = Schema.is(Schema.Struct({ id: Schema.String }))
const hasRoot = Schema.is(Schema.Struct({ path: Schema.Struct({ root: Schema.String }) }))
/**
 * A session matches only if every count is a whole number from zero up; one bad count leaves that
 * session as it is. The check doesn't strip anything, so fields not named here, such as the file
 * of a diff, survive the rewrite.
 */
const hasDiffs = Schema.is(
  Schema.Struct({
    id: Schema.String,
    projectID: Schema.String,
    summary: Schema.Struct({
      diffs: Schema.Array(Schema.Struct({ additions: NonNegativeInt, deletions: NonNegativeInt })),
    }),
  }),
)

/** Out of a directory for each project, named in ways of its own, into one for each kind of document. */
const fromProjectDirectories: Step = Effect.fn("Storage.migration.1")(function* (documents, fs, git) {
  // Lies beside the root, not in it. The old files are only read, so a later attempt finds them
  // complete.
  const old = join(dirname(documents.root), "project")
  if (!(yield* fs.isDir(old))) return
  const files = (cwd: string, pattern: string) => fs.glob(pattern, { cwd, absolute: true })

  /** Copies the documents of a directory, and gives the ids that they bear. */
  const copy = Effect.fnUntraced(function* (from: string, to: ReadonlyArray<string>) {
    const ids: Array<string> = []
    for (const source of yield* files(from, "*.json")) {
      const key = [...to, basename(source, ".json")]
      yield* Effect.logInfo("copying", { source, destination: join(documents.root, ...key) })
      const document = yield* documents.read(source)
      yield* documents.write(key, document)
      // A document without an id is copied too, but what belongs to it isn't, because the caller
      // looks for children by these ids.
      if (hasID(document)) ids.push(document.id)
    }
    return ids
  })

  // The first message that names a root decides. Without one the answer is "/", which passes the
  // directory check but normally yields no commits, so the project is passed over.
  const worktreeOf = Effect.fnUntraced(function* (directory: string) {
    for (const message of yield* files(directory, "storage/session/message/*/*.json")) {
      const document = yield* documents.read(message)
      if (hasRoot(document)) return document.path.root
    }
    return "/"
  })

  for (const name of yield* fs.glob("*", { cwd: old, include: "all" })) {
    const directory = join(old, name)
    if (!(yield* fs.isDir(directory))) continue
    yield* Effect.logInfo(`migrating project ${name}`)
    if (name === "global") continue

    const worktree = yield* worktreeOf(directory)
    if (!(yield* fs.isDir(worktree))) continue
    // The project is named after a root commit. A history can have several, so they are sorted to
    // make the choice independent of Git's order: "b2\na1\n" gives "a1". Blank lines are dropped,
    // or the empty one at the end would sort first.
    const commits = yield* git.run(["rev-list", "--max-parents=0", "--all"], { cwd: worktree })
    const [projectID] = commits.text
      .split("\n")
      .flatMap((line) => line.trim() || [])
      .sort()
    if (projectID === undefined) continue

    const now = Date.now()
    const project = { id: projectID, vcs: "git", worktree, time: { created: now, initialized: now } }
    yield* documents.write(["project", projectID], project)

    yield* Effect.logInfo(`migrating sessions for project ${projectID}`)
    const sessions = join(directory, "storage", "session")
    // Each level is copied before the next, whose directories bear its ids. Keys name just the
    // direct parent: "part/ses_1/msg_1/prt_1.json" becomes part, msg_1, prt_1.
    for (const session of yield* copy(join(sessions, "info"), ["session", projectID])) {
      yield* Effect.logInfo(`migrating messages for session ${session}`)
      for (const message of yield* copy(join(sessions, "message", session), ["message", session])) {
        yield* Effect.logInfo(`migrating parts for message ${message}`)
        yield* copy(join(sessions, "part", session, message), ["part", message])
      }
    }
  }
})

/** The changed files of a session into a document of their own, which leaves the totals on the session. */
const splitSummaries: Step = Effect.fn("Storage.migration.2")(function* (documents, fs) {
  for (const file of yield* fs.glob("session/*/*.json", { cwd: documents.root, absolute: true })) {
    const session = yield* documents.read(file)
    if (!hasDiffs(session)) continue
    const { id, projectID, summary } = session
    const sum = (count: "additions" | "deletions") => summary.diffs.reduce((total, diff) => total + diff[count], 0)
    const totals = { additions: sum("additions"), deletions: sum("deletions") }
    // The diffs go first: if the second write fails, the session still has them and the next
    // attempt repeats both. Once the totals have replaced them, the session no longer matches and
    // is skipped.
    yield* documents.write(["session_diff", id], summary.diffs)
    yield* documents.write(["session", projectID, id], { ...session, summary: totals })
  }
})

/**
 * The marker counts steps by position, so new ones belong at the end; inserting or removing one
 * would shift what the stored number means.
 */
const steps = [fromProjectDirectories, splitSummaries]

export const migrate = Effect.fnUntraced(function* (documents: Documents, fs: FSUtil.Interface, git: Git.Interface) {
  const marker = join(documents.root, "migration")
  const text = yield* Effect.orElseSucceed(fs.readFileString(marker), () => "")
  // A marker that is absent or no number parses to NaN and counts as 0, so every step runs.
  const done = Number.parseInt(text, 10) || 0
  for (const [index, step] of steps.entries()) {
    if (index < done) continue
    yield* Effect.logInfo("running migration", { index })
    // The marker moves on only after the step has succeeded. A step that found nothing to do may
    // have left no root directory, hence `ensureDir` before the write. Defects are caught as well,
    // so the caller never sees a failure.
    const finished = yield* step(documents, fs, git).pipe(
      Effect.andThen(fs.ensureDir(documents.root)),
      Effect.andThen(Effect.tryPromise(() => writeAtomic(marker, `${index + 1}`))),
      Effect.as(true),
      Effect.catchCause((cause) => Effect.as(Effect.logError("failed to run migration", { index }, cause), false)),
    )
    // Later steps wait, since they build on the layout of earlier ones, and a higher number in the
    // marker would count the failed step as done.
    if (!finished) return
  }
})
