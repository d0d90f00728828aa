// Runs one command on a connection. A command that is cancelled, takes too long or prints too much is ended on the host
// too, with everything that it started.
import { type Connection, waitFor } from "./connection.ts"
import { abortError, CommandTimeoutError, StartUpFilesError } from "./errors.ts"
import type { RemoteCommandResult, RunningCommand } from "./running-command.ts"
import type { Command, Shell } from "./shell.ts"
import { shellsOf } from "./shells.ts"

const SSH_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024
const TERMINATE_TIMEOUT_MS = 2000
/** Enough for Git to remove its locks, which would stand in the way of the next command. */
const KILL_AFTER_S = 3
/** A host may close its idle shells, all at the same moment. */
const MAX_ATTEMPTS = 3

export interface ExecOptions {
  readonly input?: string | Uint8Array | undefined
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
  /** For each of the two outputs. */
  readonly maxBytes?: number | undefined
}

/**
 * What ignores the polite signal is killed by the host itself: nobody waits for that, and the connection may close. Nor
 * does the shell that runs this, which knows it by its descriptor 9.
 */
const endGroupCommand = (group: string) => `
kill -s TERM -- -${group} || kill -s TERM ${group}
{ trap '' HUP TERM
  deadline=$(($(date +%s) + ${KILL_AFTER_S}))
  while kill -s 0 -- -${group}; do
    test "$(date +%s)" -le $deadline || { kill -s KILL -- -${group}; break; }
    sleep 0.1
  done
} </dev/null >/dev/null 2>&1 9</ &`

/**
 * By a command in another shell. Where that takes long to start, by a signal of the protocol, which not every host heeds.
 * Never fails: a lost host can't be told anything.
 */
async function endShell(connection: Connection, shell: Shell) {
  const limit = AbortSignal.any([connection.closed, AbortSignal.timeout(TERMINATE_TIMEOUT_MS)])
  const command = { text: endGroupCommand(shell.group), input: "", maxBytes: MAX_OUTPUT_BYTES }
  // A shell with a container of its own is process 1 there, and "-1" would be every process of the user.
  if (Number(shell.group) <= 1) shell.signal()
  else await waitFor(limit, run(connection, command, connection.closed, true)).catch(shell.signal)
  shell.close()
}

/** Where a command has left something running, the shell runs no other: with that one all would be ended. */
async function release(connection: Connection, shell: Shell, running: RunningCommand) {
  const isFree = await shellsOf(connection).giveBack(shell, running)
  if (isFree) return
  const command = { text: `kill ${shell.group}`, input: "", maxBytes: MAX_OUTPUT_BYTES }
  if (isFree === undefined) await run(connection, command, connection.closed).catch(() => {})
  shell.close()
}

async function run(connection: Connection, command: Command, until: AbortSignal, isUrgent = false) {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const shells = shellsOf(connection)
    const shell = await (isUrgent ? shells.takeAtOnce() : shells.take(until))
    const running = shell.run(command)
    try {
      const result = await waitFor(until, running.ended)
      if (!result) continue
      if (result.isCutOff) await endShell(connection, shell)
      else void release(connection, shell, running)
      return result
    } catch (error) {
      if (until.aborted) await endShell(connection, shell)
      throw error
    }
  }
  // They let every shell begin and then close its input.
  throw new StartUpFilesError()
}

export async function exec(
  connection: Connection,
  text: string,
  { input = "", signal, timeoutMs = SSH_TIMEOUT_MS, maxBytes = MAX_OUTPUT_BYTES }: ExecOptions = {},
): Promise<RemoteCommandResult> {
  if (signal?.aborted) throw abortError()
  const stopping = new AbortController()
  const timer = setTimeout(() => stopping.abort(new CommandTimeoutError()), timeoutMs)
  const abort = () => stopping.abort(abortError())
  signal?.addEventListener("abort", abort)
  try {
    const until = AbortSignal.any([connection.closed, stopping.signal])
    return await run(connection, { text, input, maxBytes: Math.min(maxBytes, MAX_OUTPUT_BYTES) }, until)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener("abort", abort)
  }
}

/** The output of a command that must succeed. `failure` says in a sentence what did not happen. */
export async function execOrFail(connection: Connection, failure: string, command: string, options?: ExecOptions) {
  const { exitCode, stdout, stderr } = await exec(connection, command, options)
  if (exitCode !== 0) throw new Error([failure, stderr.toString().trim()].filter(Boolean).join(": "))
  return stdout.toString()
}
