// A command that a host runs, as its channel tells of it: the announcement, both outputs and the end.
import type { ClientChannel } from "ssh2"
import { findAnnouncement } from "./script.ts"

/** Of what comes before the announcement: with each piece it is searched from its beginning. */
const MAX_GREETING_BYTES = 1024 * 1024
/** What a command wrote last may come after its exit code. */
const DRAIN_MS = 1000

export interface RemoteCommandResult {
  /** 1 when the host has named none. */
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** The output stops at `maxBytes`, and the exit code is -1. */
  readonly isCutOff?: true
}

export interface RunningCommand {
  readonly channel: ClientChannel
  /** The id of its process group. Nothing when it has ended and was never announced. */
  readonly group: Promise<string | undefined>
  /** Nothing when it was never announced. */
  readonly ended: Promise<RemoteCommandResult | undefined>
}

/** Keeps what follows the announcement. */
function collector(maxBytes: number, onOverflow: () => void, onAnnounced?: (group: string | undefined) => void) {
  const chunks: Buffer[] = []
  let size = 0
  let greeting: Buffer | undefined = Buffer.alloc(0)

  function keep(chunk: Buffer) {
    if (size > maxBytes) return
    chunks.push(chunk)
    size += chunk.length
    if (size > maxBytes) onOverflow()
  }

  return {
    add(chunk: Buffer) {
      if (!greeting) return keep(chunk)
      if (greeting.length > MAX_GREETING_BYTES) return onOverflow()
      greeting = Buffer.concat([greeting, chunk])
      const announcement = findAnnouncement(greeting.toString("latin1"))
      if (!announcement) return
      onAnnounced?.(announcement.group)
      const rest = greeting.subarray(announcement.end)
      greeting = undefined
      keep(rest)
    },
    bytes: () => Buffer.concat(chunks, Math.min(size, maxBytes)),
  }
}

export function watchCommand(channel: ClientChannel, maxBytes: number, untilExit = false): RunningCommand {
  const group = Promise.withResolvers<string | undefined>()
  const ended = Promise.withResolvers<RemoteCommandResult | undefined>()
  let isAnnounced = false
  const end = (state: Pick<RemoteCommandResult, "exitCode" | "isCutOff">) =>
    ended.resolve(isAnnounced ? { ...state, stdout: stdout.bytes(), stderr: stderr.bytes() } : undefined)
  const cutOff = () => end({ exitCode: -1, isCutOff: true })
  const stdout = collector(maxBytes, cutOff, (id) => {
    isAnnounced = true
    group.resolve(id)
  })
  const stderr = collector(maxBytes, cutOff)

  channel.on("data", stdout.add)
  channel.stderr.on("data", stderr.add)
  channel.on("error", ended.reject)
  channel.on("close", (exitCode?: number | null) => {
    group.resolve(undefined)
    end({ exitCode: exitCode ?? 1 })
  })
  if (untilExit) channel.on("exit", () => void setTimeout(() => channel.close(), DRAIN_MS))
  return { channel, group: group.promise, ended: ended.promise }
}
