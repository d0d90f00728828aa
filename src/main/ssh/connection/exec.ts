// Runs one command on a connection. A command that is cancelled, takes too long or prints too much is ended on the host
// too, with everything that it started.
import { ask, type Connection, waitFor } from "./connection.ts"
import { abortError, CommandTimeoutError, NotPosixShellError, StartUpFilesError } from "./errors.ts"
import { type RemoteCommandResult, type RunningCommand, watchCommand } from "./running-command.ts"
import { ANY_SHELL_SCRIPT, BEFORE_ANNOUNCEMENT, BEFORE_INPUT, FIND_INPUT, hostScript } from "./script.ts"

const SSH_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024
/** More than start-up files usually take. */
const INPUT_DOUBT_MS = 10_000
const TERMINATE_TIMEOUT_MS = 2000
/** Enough for Git to remove its locks, which would stand in the way of the next command. */
const KILL_AFTER_S = 3

export interface ExecOptions {
  readonly input?: string | Uint8Array | undefined
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
  /** For each of the two outputs. */
  readonly maxBytes?: number | undefined
  /** Don't wait for what the command has left running, although that holds its outputs open. */
  readonly untilExit?: boolean
}

/** `text` is for the login shell. */
const start = ({ client, closed }: Connection, text: string, maxBytes = MAX_OUTPUT_BYTES, untilExit?: boolean) =>
  ask<RunningCommand>(closed, (done) =>
    client.exec(text, (error, channel) =>
      error ? done(error) : done(null, watchCommand(channel, maxBytes, untilExit)),
    ),
  )

/** What ignores the polite signal is killed by the host itself: nobody waits for that, and the connection may close. */
const endGroupCommand = (group: string) => `
kill -s TERM -- -${group} || kill -s TERM ${group}
{ trap '' HUP
  deadline=$(($(date +%s) + ${KILL_AFTER_S}))
  while kill -s 0 -- -${group}; do
    test "$(date +%s)" -le $deadline || { kill -s KILL -- -${group}; break; }
    sleep 0.1
  done
} </dev/null >/dev/null 2>&1 &`

/** Never fails: the caller is about to hear why the command was ended, and a lost host can't be told anything. */
async function terminate(connection: Connection, opening: Promise<RunningCommand>) {
  const limit = AbortSignal.any([connection.closed, AbortSignal.timeout(TERMINATE_TIMEOUT_MS)])
  const signalGroup = async () => {
    const group = await (await opening).group
    if (!group) return
    const { channel, ended } = await start(connection, hostScript(endGroupCommand(group)))
    channel.end()
    await ended
  }
  await waitFor(limit, signalGroup()).catch(() => {})
  opening.then(({ channel }) => channel.close()).catch(() => {})
}

/** Why a host has ended a command without running it. */
async function whyNotRun(connection: Connection) {
  const { channel, ended } = await start(connection, ANY_SHELL_SCRIPT)
  channel.end()
  return (await ended) ? new NotPosixShellError() : new StartUpFilesError()
}

/** Why a host does not begin a command with an input. One without any gets past start-up files that read all there is. */
const whyNotBegun = (connection: Connection) =>
  exec(connection, "true").then(
    () => new StartUpFilesError(),
    (error: unknown) => error,
  )

export async function exec(
  connection: Connection,
  command: string,
  { input = "", signal, timeoutMs = SSH_TIMEOUT_MS, maxBytes = MAX_OUTPUT_BYTES, untilExit }: ExecOptions = {},
): Promise<RemoteCommandResult> {
  if (signal?.aborted) throw abortError()
  const stopping = new AbortController()
  const until = AbortSignal.any([connection.closed, stopping.signal])

  async function feed({ channel, group }: RunningCommand) {
    if (input.length === 0) return void channel.end()
    channel.write(BEFORE_ANNOUNCEMENT)
    let isDecided = false
    const doubt = setTimeout(async () => {
      const reason = await whyNotBegun(connection)
      if (!isDecided) stopping.abort(reason)
    }, INPUT_DOUBT_MS)
    const isAnnounced = await group
    isDecided = true
    clearTimeout(doubt)
    if (isAnnounced) channel.write(BEFORE_INPUT)
    channel.end(isAnnounced && input)
  }

  const text = hostScript(input.length > 0 ? `${FIND_INPUT}\n${command}` : command)
  const opening = start(connection, text, Math.min(maxBytes, MAX_OUTPUT_BYTES), untilExit)
  const timer = setTimeout(() => stopping.abort(new CommandTimeoutError()), timeoutMs)
  const abort = () => stopping.abort(abortError())
  signal?.addEventListener("abort", abort)
  try {
    const ended = opening.then((running) => {
      void feed(running)
      return running.ended
    })
    const result = await waitFor(until, ended)
    if (!result || result.isCutOff) await terminate(connection, opening)
    if (!result) throw await waitFor(until, whyNotRun(connection))
    return result
  } catch (error) {
    if (stopping.signal.aborted) await terminate(connection, opening)
    throw error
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
