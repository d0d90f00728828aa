// What the recorded states leave out although it is there: files that are too large, repositories inside the project, and
// what a state's own rules ignored. Such a file is missing from a state like one that did not exist, but a restore must not
// delete it, so the names are kept beside the states.
import { join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect, type PlatformError } from "effect"
import * as FSUtil from "../fs-util.ts"
import { ignoredNames } from "./ignored.ts"
import { onRepository } from "./operation.ts"
import { ownFolders } from "./own-folders.ts"
import { type Git, items, toInput } from "./runner.ts"
import { type Operation, OperationError, Repository, type TreeID } from "./schema.ts"

/** The line of an exclude file that stands for exactly this name; none when the name goes over several lines. */
export const excludeLine = (name: string) =>
  name.includes("\n") ? "" : `/${name.replace(/[\\*?[ ]/g, "\\$&").replace(/\r$/, "[\r]")}\n`

/** A name that a state lacks. Names have one character for each byte. */
export interface Absence {
  readonly tree: TreeID
  readonly name: string
}

const isRules = (name: string) => name === ".gitignore" || name.endsWith("/.gitignore")

export const make = (git: Git, fs: FSUtil.Interface) => {
  const read = (path: string) => Effect.map(fs.readFile(path), (bytes) => Buffer.from(bytes).toString("latin1"))
  const readIfPossible = (path: string) => Effect.orElseSucceed(read(path), () => "")
  const attempt = ({ gitDirectory: directory }: Repository, operation: Operation) =>
    Effect.mapError((cause: PlatformError.PlatformError) => {
      return new OperationError({ operation, directory, message: cause.message, cause })
    })
  const list = ({ gitDirectory }: Repository) => join(gitDirectory, "info", "left-out")

  /** Those of the names that the `.gitignore` files of a state ignore. */
  const ignoredBy = Effect.fnUntraced(function* (repository: Repository, tree: TreeID, names: ReadonlyArray<string>) {
    const { stdout } = yield* onRepository(git, "list_files", repository, ["ls-tree", "-r", "-z", "--full-tree", tree])
    const rules = items(stdout, "latin1").filter((item) => isRules(item.slice(item.indexOf("\t") + 1)))
    if (rules.length === 0) return []
    const folder = yield* fs
      .makeTempDirectoryScoped({ directory: repository.gitDirectory, prefix: "rules-" })
      .pipe(attempt(repository, "list_files"))
    const worktree = AbsolutePath.make(join(folder, "worktree"))
    yield* fs.makeDirectory(worktree).pipe(attempt(repository, "list_files"))
    const then = new Repository({ ...repository, worktree })
    const env = { GIT_INDEX_FILE: join(folder, "index") }
    const stdin = toInput(rules, "latin1")
    yield* onRepository(git, "list_files", then, ["update-index", "-z", "--index-info"], { env, stdin })
    yield* onRepository(git, "list_files", then, ["checkout-index", "--all"], { env })
    return yield* ignoredNames(git, then, names)
  }, Effect.scoped)

  return {
    /** Has Git pass over what the project excludes, over these names and over this system's own folders. */
    exclude: Effect.fnUntraced(function* (
      repository: Repository,
      project: Repository | undefined,
      names: ReadonlyArray<string>,
    ) {
      const rules = project && (yield* readIfPossible(join(project.commonDirectory, "info", "exclude"))).trimEnd()
      // Last, so that no rule of the project brings them back.
      const lines = [...names, ...ownFolders(repository.worktree)].map(excludeLine)
      const content = `${rules ? `${rules}\n` : ""}${lines.join("")}`
      const file = join(repository.gitDirectory, "info", "exclude")
      if (content !== (yield* readIfPossible(file)))
        yield* fs.writeFile(file, Buffer.from(content, "latin1")).pipe(attempt(repository, "refresh"))
    }),

    remember: Effect.fnUntraced(function* (repository: Repository, names: ReadonlyArray<string>) {
      if (names.length === 0) return
      const known = new Set((yield* readIfPossible(list(repository))).split("\0"))
      const added = names.filter((name) => !known.has(name))
      if (added.length > 0)
        yield* fs
          .writeFile(list(repository), toInput(added, "latin1"), { flag: "a" })
          .pipe(attempt(repository, "refresh"))
    }),

    /** Those of the names that may have been there all the same. */
    among: Effect.fnUntraced(function* (
      repository: Repository,
      absences: ReadonlyArray<Absence>,
      changed: ReadonlyArray<string>,
    ) {
      const result = new Set<string>()
      if (absences.length === 0) return result
      // A list that can't be read must not pass for an empty one: a restore would delete all that it names.
      const text = yield* FSUtil.unlessMissing(read(list(repository))).pipe(attempt(repository, "restore"))
      const known = text?.split("\0") ?? []
      const files = new Set(known)
      const folders = known.filter((name) => name.endsWith("/"))
      for (const { name } of absences) {
        if (files.has(name) || folders.some((folder) => name.startsWith(folder))) result.add(name)
      }
      // As long as the rules are the same, what they ignore has not been recorded since either.
      if (!changed.some(isRules)) return result
      for (const [tree, group] of Map.groupBy(absences, ({ tree }) => tree)) {
        const names = group.map(({ name }) => name)
        for (const name of yield* ignoredBy(repository, tree, names)) result.add(name)
      }
      return result
    }),
  }
}

export type LeftOut = ReturnType<typeof make>
