// Remembers who may read and write each file: a secret must not come back for everybody to read. The modes lie in a list
// beside the recorded files, and in each recorded state that needs them.
import { join } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../fs-util.ts"
import { writeAtomic } from "../util/write-atomic.ts"
import { change, changed, parse, toText } from "./modes.ts"
import { onRepository } from "./operation.ts"
import type { Git } from "./runner.ts"
import { OperationError, type Repository, TreeID } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

/** The folders in which files lie. */
const foldersOf = (names: ReadonlyArray<string>) => {
  const folders = new Set<string>()
  for (const name of names) {
    for (let end = name.lastIndexOf("/"); end > 0; end = name.lastIndexOf("/", end - 1)) {
      const folder = name.slice(0, end + 1)
      if (folders.has(folder)) break
      folders.add(folder)
    }
  }
  return [...folders]
}

// A state with modes is a commit of its tree, whose message they are. Who made it and when is always the same, so that
// equal states are one.
const author = { NAME: "Zodez Idez", EMAIL: "snapshots@localhost", DATE: "@0 +0000" }
const env = Object.fromEntries(
  Object.entries(author).flatMap(([field, value]) => [
    [`GIT_AUTHOR_${field}`, value],
    [`GIT_COMMITTER_${field}`, value],
  ]),
)
const settings = ["i18n.commitEncoding=utf-8", "commit.gpgSign=false"]

export const make = (git: Git, fs: FSUtil.Interface) => {
  const list = ({ gitDirectory }: Repository) => join(gitDirectory, "info", "modes")
  const attempt = ({ gitDirectory: directory }: Repository) =>
    Effect.mapError((cause: Error) => {
      return new OperationError({ operation: "refresh", directory, message: cause.message, cause })
    })
  /** A list that can't be read must not pass for an empty one. */
  const read = (repository: Repository) =>
    FSUtil.unlessMissing(fs.readFileString(list(repository))).pipe(attempt(repository))

  /** The texts of the states that were last asked for or recorded. */
  const texts = new Map<TreeID, string>()
  const keep = (state: TreeID, text: string) => {
    texts.delete(state)
    texts.set(state, text)
    for (const oldest of texts.keys()) if (texts.size > 100) texts.delete(oldest)
    return state
  }

  /** The modes of a recorded state. A mere tree, which has none, is refused as a commit. */
  const of = Effect.fnUntraced(function* (repository: Repository, state: TreeID) {
    const known = texts.get(state)
    if (known !== undefined) return parse(known)
    const { stdout } = yield* onRepository(git, "restore", repository, ["cat-file", "commit", state], { accept: [128] })
    const commit = stdout.toString()
    const text = commit.slice(commit.indexOf("\n\n") + 2).trim()
    keep(state, text)
    return parse(text)
  })

  return {
    /** The present modes, as one text. */
    text: (repository: Repository) => Effect.map(read(repository), (text) => text ?? ""),

    /** Has the next files decide again what is usual. */
    forget: (repository: Repository) => fs.remove(list(repository), { force: true }).pipe(attempt(repository)),

    /** Takes note of files that are being recorded, and of others that are gone. Windows has no such modes. */
    note: Effect.fnUntraced(function* (repository: Repository, files: WorkingFile.Found, gone: ReadonlyArray<string>) {
      if (process.platform === "win32" || files.size + gone.length === 0) return
      const known = yield* read(repository)
      const folders = yield* WorkingFile.look(repository.worktree, foldersOf([...files.keys()]))
      const looked = new Map<string, number>()
      for (const [name, info] of [...files, ...folders]) if (!info.isSymbolicLink()) looked.set(name, info.mode & 0o777)
      const text = toText(change(known === undefined ? undefined : parse(known), looked, gone))
      if (text === known) return
      const write = { try: () => writeAtomic(list(repository), text), catch: (cause: unknown) => cause as Error }
      yield* Effect.tryPromise(write).pipe(attempt(repository))
    }),

    /** The state that consists of a tree and modes. */
    state: Effect.fnUntraced(function* (repository: Repository, tree: TreeID, text: string) {
      if (text === "") return keep(tree, text)
      const stdin = Buffer.from(text)
      const { stdout } = yield* onRepository(git, "write_tree", repository, ["commit-tree", tree], {
        stdin,
        env,
        settings,
      })
      return keep(TreeID.make(stdout.toString().trim()), text)
    }),

    of,

    /** The files of which only the modes differ between two states. */
    changed: Effect.fnUntraced(function* (repository: Repository, from: TreeID, to: TreeID) {
      // Without a list, hardly any state has modes.
      if (from === to || (yield* read(repository)) === undefined) return []
      return changed(yield* of(repository, from), yield* of(repository, to))
    }),
  }
}

export type FileModes = ReturnType<typeof make>
