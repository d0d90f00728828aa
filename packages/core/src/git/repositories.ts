// Whole repositories: finding and cloning them, asking about their remotes and history, and following their remotes.
import { dirname, join, posix, win32 } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect, Option } from "effect"
import type * as FSUtil from "../fs-util.ts"
import { ancestors, windowsPath } from "../util/path.ts"
import type { Interface } from "./contract.ts"
import { inDirectory } from "./operation.ts"
import type { Git } from "./runner.ts"
import { OperationError, Repository } from "./schema.ts"

/** The absolute form of a path that Git printed while it ran in `base`. */
export const resolvePath = (base: string, value: string, platform = process.platform) => {
  // The `platform` argument picks the path rules, not the host, so Windows paths can be resolved
  // on any system.
  const { resolve } = platform === "win32" ? win32 : posix
  // Only line ends are cut off, since a folder's name may end in a space. With base `/work/app`,
  // `.git` becomes `/work/app/.git`, while an absolute answer replaces the base.
  return AbsolutePath.make(resolve(base, windowsPath(value.replace(/[\r\n]+$/, ""), platform)))
}

type Groups = Pick<Interface, "remote" | "history" | "sync"> & Pick<Interface["repo"], "discover" | "clone">

/**
 * Questions go through `ask`, where a failure is just a missing answer. Commands that change
 * something go through `inDirectory`, under the name of their operation.
 */
export const make = (git: Git, fs: FSUtil.Interface): Groups => {
  /** The output of a command, or undefined when it fails for whatever reason. */
  const ask = (directory: string, ...args: ReadonlyArray<string>) =>
    git(args, { cwd: directory }).pipe(
      Effect.map(({ exitCode, stdout }) => (exitCode === 0 ? stdout.toString() : undefined)),
      Effect.orElseSucceed(() => undefined),
    )

  // Empty output counts as no answer too, so callers have only undefined to check for.
  const askLine = (repository: Repository, ...args: ReadonlyArray<string>) =>
    Effect.map(ask(repository.worktree, ...args), (output) => output?.trim() || undefined)

  const discover: Groups["discover"] = Effect.fn("Git.repo.discover")(function* (directory) {
    // Whoever owns it: Git has rules of its own for the repositories of others, and the user may have relaxed them.
    const found = yield* Effect.findFirst([...ancestors(directory)], (folder) => fs.existsSafe(join(folder, ".git")))
    if (Option.isNone(found)) return undefined
    const base = found.value
    // Three commands rather than one, so that a failure of `--show-toplevel` doesn't cost the
    // other two answers.
    const [worktree, gitDirectory, commonDirectory] = yield* Effect.all(
      [
        ask(base, "rev-parse", "--show-toplevel"),
        ask(base, "rev-parse", "--git-dir"),
        ask(base, "rev-parse", "--git-common-dir"),
      ],
      { concurrency: "unbounded" },
    )
    if (gitDirectory === undefined || commonDirectory === undefined) return undefined
    // Without a work tree `--show-toplevel` fails, and the folder in which `.git` was found stands
    // in for it.
    return new Repository({
      worktree: resolvePath(base, worktree ?? ""),
      gitDirectory: resolvePath(base, gitDirectory),
      commonDirectory: resolvePath(base, commonDirectory),
    })
  })

  const clone: Groups["clone"] = Effect.fn("Git.repo.clone")(function* (input) {
    const { remote, directory, depth = 100, branch } = input
    // The user may have another default name for the remote; everything here expects this one.
    const options = ["--origin", "origin", "--depth", `${depth}`, ...(branch === undefined ? [] : ["--branch", branch])]
    const parent = AbsolutePath.make(dirname(directory))
    // Git runs in the parent because the target need not exist yet. The `--` keeps a remote that
    // starts with a dash from being read as an option.
    yield* inDirectory(git, "clone", parent, ["clone", ...options, "--", remote, directory])
    const repository = yield* discover(directory)
    if (repository) return repository
    return yield* new OperationError({
      operation: "clone",
      directory,
      message: "Cloned repository could not be opened",
    })
  })

  return {
    discover,
    clone,
    remote: {
      get: Effect.fn("Git.remote.get")((repository, name = "origin") => askLine(repository, "remote", "get-url", name)),
    },
    history: {
      head: Effect.fn("Git.history.head")((repository) => askLine(repository, "rev-parse", "HEAD")),
      branch: Effect.fn("Git.history.branch")((repository) =>
        askLine(repository, "symbolic-ref", "--quiet", "--short", "HEAD"),
      ),
      defaultRemoteBranch: Effect.fn("Git.history.defaultRemoteBranch")(function* (repository, remote = "origin") {
        const prefix = `refs/remotes/${remote}/`
        const reference = yield* askLine(repository, "symbolic-ref", `${prefix}HEAD`)
        // `refs/remotes/origin/release/2` gives `release/2`: only the prefix goes, and slashes in
        // the branch name stay. A reference outside the prefix is returned whole.
        return (reference?.startsWith(prefix) ? reference.slice(prefix.length) : reference) || undefined
      }),
      rootCommits: Effect.fn("Git.history.rootCommits")(function* (repository) {
        // Joined histories have several roots. In a shallow clone, the commits at which history is
        // cut off count as roots too.
        const output = yield* askLine(repository, "rev-list", "--max-parents=0", "HEAD")
        // Sorted, so that the result doesn't depend on the order in which Git walks the history.
        // Without any commit the command fails and the list is empty.
        return output?.split(/\s+/).sort() ?? []
      }),
    },
    sync: {
      fetchRemotes: Effect.fn("Git.sync.fetchRemotes")(function* (repository, { prune = true } = {}) {
        const args = ["fetch", "--all", ...(prune ? ["--prune"] : [])]
        yield* inDirectory(git, "fetch", repository.worktree, args)
      }),
      fetchBranch: Effect.fn("Git.sync.fetchBranch")(function* (repository, input) {
        const { branch, remote = "origin", force = true } = input
        // For `dev` this is `+refs/heads/dev:refs/remotes/origin/dev`. The plus lets the tracking
        // ref follow a rewritten branch, which Git would otherwise reject. Naming both sides
        // matters after `clone`, since `--depth` sets up fetching for a single branch.
        const refspec = `${force ? "+" : ""}refs/heads/${branch}:refs/remotes/${remote}/${branch}`
        yield* inDirectory(git, "fetch", repository.worktree, ["fetch", remote, refspec])
      }),
      checkoutRemoteBranch: Effect.fn("Git.sync.checkoutRemoteBranch")(function* (repository, input) {
        const { branch, remote = "origin", reset = true } = input
        // `-B` creates the local branch or moves it to the tracking ref as last fetched, so
        // commits only the local branch had drop off it. Without `reset`, `remote` plays no part.
        const target = reset ? ["-B", branch, `${remote}/${branch}`] : [branch]
        // The end mark keeps Git from restoring a file that has the name of a missing branch.
        yield* inDirectory(git, "checkout", repository.worktree, ["checkout", ...target, "--"])
      }),
      resetHard: Effect.fn("Git.sync.resetHard")(function* (repository, revision) {
        // This moves the current branch as well, and uncommitted changes to tracked files are
        // lost.
        yield* inDirectory(git, "reset", repository.worktree, ["reset", "--hard", revision])
      }),
    },
  }
}
