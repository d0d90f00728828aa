// Git on an SSH host: the local implementation over another runner. Each request is one turn of a queue of its
// workspace.
import { complaint, invocation } from "@zodezidez/core/git/invocation"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import { currentBranch, pushRemote } from "../git/branches.ts"
import type { ProjectGit } from "../git/contract.ts"
import { commitFile, showCommitFile } from "../git/history.ts"
import { createProjectGit } from "../git/project-git.ts"
import { REMOTE_FAILURE, remoteState } from "../git/remote.ts"
import { findRepository, type GitMachine, MAX_GIT_PREVIEW_SIZE, requireRepository } from "../git/repository.ts"
import type { GitRunner } from "../git/runner.ts"
import { unavailable } from "../util/unavailable.ts"
import type { Connection } from "./connection/connection.ts"
import { CommandTimeoutError } from "./connection/errors.ts"
import { exec } from "./connection/exec.ts"
import { shellQuote } from "./connection/quote.ts"

/**
 * Differs from the 1 of the script's other refusals, so that `readWorkingFile` can tell a large
 * file from an unreadable one.
 */
const TOO_LARGE_EXIT_CODE = 3
const LONG_TIMEOUT_MS = 10 * 60_000

/**
 * Builds one shell line, since the environment has to travel inside the command. A name that
 * `invocation` maps to undefined is unset on the host, and the others are exported with quoted
 * values: `{ A: undefined, B: "x" }` becomes `unset A; export B=…; exec git …`. At least one name
 * must have a value, because a bare `export` would print the environment into Git's output. `exec`
 * lets Git take the shell's place, so no shell stays between it and the connection.
 */
function gitCommand(directory: string, given: readonly string[]) {
  const { args, env } = invocation(given, {})
  const unset = Object.keys(env).filter((name) => env[name] === undefined)
  const set = Object.entries(env).flatMap(([name, value]) =>
    value === undefined ? [] : `${name}=${shellQuote(value)}`,
  )
  return `unset ${unset.join(" ")}; export ${set.join(" ")}; exec git ${["-C", directory, ...args].map(shellQuote).join(" ")}`
}

/**
 * Both paths are resolved first, so a link that leads out of the repository fails the `case`. The
 * slash in its pattern matters: with the root "/srv/app", "/srv/app-old/x" doesn't match. `%/`
 * keeps the pattern right for the root "/". The size is tested before `cat`, so a file over the
 * limit sends no content.
 */
const readWorkingFileCommand = (root: string, path: string) => `
root=$(readlink -f -- ${shellQuote(root)}) && file=$(readlink -f -- ${shellQuote(`${root}/${path}`)}) || exit 1
case $file in "\${root%/}"/*) test -f "$file" || exit 1 ;; *) exit 1 ;; esac
size=$(wc -c < "$file") || exit 1
test $size -le ${MAX_GIT_PREVIEW_SIZE} || exit ${TOO_LARGE_EXIT_CODE}
cat -- "$file"`

const remoteMachine = (connection: Connection, signal?: AbortSignal): GitMachine => ({
  // The order of the spreads decides: options may replace the service's signal, and `isLong`
  // replaces any time limit among them.
  run: (directory, args, options = {}) =>
    exec(connection, gitCommand(directory, args), {
      signal,
      ...options,
      ...(options.isLong && { timeoutMs: LONG_TIMEOUT_MS }),
    }),

  async readWorkingFile(root, path) {
    const { exitCode, stdout } = await exec(connection, readWorkingFileCommand(root, path))
    if (exitCode === TOO_LARGE_EXIT_CODE) return "too-large"
    return exitCode === 0 ? stdout : undefined
  },

  async holdsNoFile(root, path) {
    // Links and other special entries count as files here, so just a tree of folders passes. The
    // assignment keeps the exit code of `find`, so a path that is missing or can't be searched
    // gives false as well.
    const command = `found=$(find ${shellQuote(`${root}/${path}`)} ! -type d) && test -z "$found"`
    return (await exec(connection, command)).exitCode === 0
  },

  tooLargeMessage: "Файл слишком большой для предпросмотра",

  // What Git says about a remote may quote its address, with a token in it.
  failureMessage: (action, { stderr }) =>
    action === REMOTE_FAILURE ? action : complaint({ stderr, stdout: Buffer.alloc(0) }, action),
})

function gitOn(
  connection: Connection,
  directory: string,
  writeDiagnostic: WriteDiagnostic,
  stopped: AbortSignal | undefined,
): ProjectGit {
  const machine = remoteMachine(connection, stopped)
  const git = createProjectGit(machine, directory)

  // Serves `reviewFileDiff` alone and passes the result on unchanged. The subcommand has to be the
  // first argument for the check to see it, and the diagnostic's `count` carries the exit code.
  const runAndReportEmptyDiff: GitRunner = async (folder, args, options) => {
    const result = await machine.run(folder, args, options)
    if (args[0] === "diff" && result.stdout.length === 0) {
      writeDiagnostic({ event: "ssh", code: "ssh-git-diff-empty", count: result.exitCode, level: "warn" })
    }
    return result
  }

  return {
    ...git,
    reviewFileDiff: createProjectGit({ ...machine, run: runAndReportEmptyDiff }, directory).reviewFileDiff,

    branches: () =>
      git.branches().catch((error: unknown) => {
        // A lost connection or a timeout says nothing about the repository, so the caller must see
        // it as an error and not as a missing branch.
        if (connection.closed.aborted || error instanceof CommandTimeoutError) throw error
        // Git itself has failed: the page shows no branch.
        return undefined
      }),

    async commitFileDiff(file) {
      const result = await showCommitFile(await requireRepository(machine, directory), file)
      // Output that was cut off still counts as an answer, whatever the exit code, and its
      // beginning is shown.
      if (result.exitCode === 0 || result.isCutOff) return commitFile(file.path, result.stdout.toString())
      throw new Error(machine.failureMessage("Не удалось загрузить изменения коммита", result))
    },

    /** Unlike the local answer, "origin" stands in for a tracked remote without an address. */
    async remote() {
      const repository = await findRepository(machine, directory, { lenient: true })
      if (!repository) return { isRepository: false }
      return remoteState((await pushRemote(repository, await currentBranch(repository)))?.url)
    },

    async checkRemote() {
      // Asks for "origin" by name, whatever remote the branch tracks. Git's own words are left out
      // of the answer.
      const { exitCode } = await machine.run(directory, ["ls-remote", "--heads", "origin"])
      if (exitCode === 0) return { status: "connected" }
      return unavailable("Не удалось проверить доступ к remote Git-репозиторию на SSH-сервере.")
    },
  }
}

/** The signal, where there is one, ends the work when the service stops. */
export type WithCommandClient = <Result>(
  work: (connection: Connection, stopped?: AbortSignal) => Promise<Result>,
) => Promise<Result>

export interface CommandTurns {
  readonly inTurn: WithCommandClient
  /** For the user's hooks and for remotes, which nothing else should wait for. */
  readonly inLongTurn: WithCommandClient
}

/**
 * Every call takes a turn and builds its Git on the connection which that turn hands over, so no
 * connection is kept between calls. The time limit is a separate matter: it follows from `isLong`
 * in the options of `run`, not from the kind of turn.
 */
export function remoteGit(turns: CommandTurns, directory: string, writeDiagnostic: WriteDiagnostic): ProjectGit {
  const taking =
    (turn: WithCommandClient) =>
    <Result>(work: (git: ProjectGit) => Promise<Result>) =>
      turn((connection, stopped) => work(gitOn(connection, directory, writeDiagnostic, stopped)))
  const [queued, queuedLong] = [taking(turns.inTurn), taking(turns.inLongTurn)]
  return {
    review: () => queued((git) => git.review()),
    reviewFileDiff: (file) => queued((git) => git.reviewFileDiff(file)),
    reviewFilePreview: (file) => queued((git) => git.reviewFilePreview(file)),
    commitPage: (offset) => queued((git) => git.commitPage(offset)),
    commitFileDiff: (file) => queued((git) => git.commitFileDiff(file)),
    branches: () => queued((git) => git.branches()),
    change: (change) => queued((git) => git.change(change)),
    commit: (message, shown) => queuedLong((git) => git.commit(message, shown)),
    fetch: () => queuedLong((git) => git.fetch()),
    pull: (branch) => queuedLong((git) => git.pull(branch)),
    push: (branch) => queuedLong((git) => git.push(branch)),
    remote: () => queued((git) => git.remote()),
    setRemote: (url) => queued((git) => git.setRemote(url)),
    removeRemote: () => queued((git) => git.removeRemote()),
    checkRemote: () => queued((git) => git.checkRemote()),
  }
}
