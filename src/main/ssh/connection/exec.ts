// Runs one command on a connection. A command that is cancelled, takes too long or prints too much is ended on the host
// too, with everything that it started.
import type { ClientChannel } from "ssh2"
import { ask, type Connection } from "./connection.ts"
import { abortError, CommandTimeoutError, NotPosixShellError } from "./errors.ts"

const SSH_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024
/** Of what comes before the announcement: with each piece it is searched from its beginning. */
const MAX_GREETING_BYTES = 1024 * 1024
const TERMINATE_TIMEOUT_MS = 2000
/** Enough for Git to remove its locks, which would stand in the way of the next command. */
const KILL_AFTER_S = 3
/** What a command wrote last may come after its exit code. */
const DRAIN_MS = 1000

/**
 * Every command first prints its shell's id, which is that of its process group. The channel's own signal would not
 * do: OpenSSH ignores it for root, and none can be sent after the end of the input. What the user's start-up files
 * have printed before this line is dropped. Only a POSIX shell does the arithmetic, so no other announces a command:
 * fish refuses the whole text and still exits with 0.
 */
const ANNOUNCE = String.raw`printf '\036velto:%s\n' "$(($$))"`
const ANNOUNCEMENT = new RegExp(`${String.fromCharCode(0o36)}velto:(\\d+)\n`)

/**
 * Start-up files that ask something read the command's input. So it begins with some empty lines for them, and with a
 * mark after which the command's own begins. When they have read that too, the command fails.
 */
const INPUT_MARK = "velto:input"
const BEFORE_INPUT = `${"\n".repeat(10)}${INPUT_MARK}\n`
const FIND_INPUT = `while IFS= read -r velto || exit; do test "$velto" != ${INPUT_MARK} || break; done`

export interface ExecOptions {
  readonly input?: string | Uint8Array | undefined
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
  /** For each of the two outputs. */
  readonly maxBytes?: number | undefined
  /** Don't wait for what the command has left running, although that holds its outputs open. */
  readonly untilExit?: boolean
}

export interface RemoteCommandResult {
  /** 1 when the host has named none. */
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** The output stops at `maxBytes`, and the exit code is -1. */
  readonly isCutOff?: true
}

function collector(maxBytes: number, onOverflow: () => void) {
  let chunks: Buffer[] = []
  let size = 0
  return {
    add(chunk: Buffer) {
      if (size > maxBytes) return
      chunks.push(chunk)
      size += chunk.length
      if (size > maxBytes) onOverflow()
    },
    bytes: () => Buffer.concat(chunks, Math.min(size, maxBytes)),
    clear() {
      chunks = []
      size = 0
    },
  }
}

function watch(channel: ClientChannel, maxBytes: number, untilExit = false) {
  const group = Promise.withResolvers<string | undefined>()
  const ended = Promise.withResolvers<RemoteCommandResult | undefined>()
  const end = (state: Pick<RemoteCommandResult, "exitCode" | "isCutOff">) =>
    ended.resolve(isAnnounced ? { ...state, stdout: stdout.bytes(), stderr: stderr.bytes() } : undefined)
  const cutOff = () => end({ exitCode: -1, isCutOff: true })
  const stdout = collector(maxBytes, cutOff)
  const stderr = collector(maxBytes, cutOff)

  let isAnnounced = false
  channel.on("data", (chunk: Buffer) => {
    if (isAnnounced) return stdout.add(chunk)
    const head = Buffer.concat([stdout.bytes(), chunk])
    const match = ANNOUNCEMENT.exec(head.toString("latin1"))
    if (!match) return head.length > MAX_GREETING_BYTES ? cutOff() : stdout.add(chunk)
    isAnnounced = true
    group.resolve(match[1])
    stdout.clear()
    stdout.add(head.subarray(match.index + match[0].length))
  })
  channel.stderr.on("data", stderr.add)
  channel.on("error", ended.reject)
  channel.on("close", (exitCode?: number | null) => {
    group.resolve(undefined)
    end({ exitCode: exitCode ?? 1 })
  })
  if (untilExit) channel.on("exit", () => void setTimeout(() => channel.close(), DRAIN_MS))
  return {
    channel,
    group: group.promise,
    /** Nothing when it was never announced. */
    ended: ended.promise,
  }
}

type Command = ReturnType<typeof watch>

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
async function terminate({ client, closed }: Connection, opening: Promise<Command>) {
  const limit = AbortSignal.any([closed, AbortSignal.timeout(TERMINATE_TIMEOUT_MS)])
  const signalGroup = async () => {
    const group = await (await opening).group
    if (!group) return
    await ask(limit, (done) =>
      client.exec(endGroupCommand(group), (error, channel) => {
        if (error) return done(error)
        watch(channel, 0)
        channel.on("close", () => done(null)).end()
      }),
    )
  }
  await ask(limit, (done) => signalGroup().then(() => done(null), done)).catch(() => {})
  opening.then(({ channel }) => channel.close()).catch(() => {})
}

export async function exec(
  connection: Connection,
  command: string,
  { input = "", signal, timeoutMs = SSH_TIMEOUT_MS, maxBytes = MAX_OUTPUT_BYTES, untilExit }: ExecOptions = {},
): Promise<RemoteCommandResult> {
  if (signal?.aborted) throw abortError()
  const { client, closed } = connection
  const hasInput = input.length > 0
  const opening = ask<Command>(closed, (done) =>
    client.exec(`${ANNOUNCE}\n${hasInput ? FIND_INPUT : ""}\n${command}`, (error, channel) => {
      if (error) return done(error)
      done(null, watch(channel, Math.min(maxBytes, MAX_OUTPUT_BYTES), untilExit))
      if (hasInput) channel.write(BEFORE_INPUT)
      channel.end(input)
    }),
  )

  const stopping = new AbortController()
  const timer = setTimeout(() => stopping.abort(new CommandTimeoutError()), timeoutMs)
  const abort = () => stopping.abort(abortError())
  signal?.addEventListener("abort", abort)
  try {
    const ended = opening.then((running) => running.ended)
    // Not waited for when the connection had closed before the call.
    ended.catch(() => {})
    const result = await ask<RemoteCommandResult | undefined>(AbortSignal.any([closed, stopping.signal]), (done) =>
      ended.then((value) => done(null, value), done),
    )
    if (!result || result.isCutOff) await terminate(connection, opening)
    if (!result) throw new NotPosixShellError()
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
