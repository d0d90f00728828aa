// A command that one of a host's kept shells runs, as that shell's channel tells of it: both outputs and the end.
import type { ClientChannel } from "ssh2"

export interface RemoteCommandResult {
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** The output stops at `maxBytes`, and the exit code is -1. */
  readonly isCutOff?: true
}

export interface RunningCommand {
  /** Nothing when the host has ended the shell before the command began. */
  readonly ended: Promise<RemoteCommandResult | undefined>
  /** Whether the shell takes another command, once nothing runs any longer that this one has started. */
  readonly takesNext: Promise<boolean>
}

/** The exit code and the line feed that follow the mark. */
const CODE_LENGTH = 4

/** Keeps what one output has between the first two lines with the mark. */
function section(mark: string, maxBytes: number, onChange: () => void) {
  const sign = Buffer.from(`\x1e${mark}:`)
  const lineLength = sign.length + CODE_LENGTH
  const codes: number[] = []
  const chunks: Buffer[] = []
  let size = 0
  let rest: Buffer = Buffer.alloc(0)

  function keep(chunk: Buffer) {
    if (codes.length !== 1 || size > maxBytes) return
    chunks.push(chunk)
    size += chunk.length
  }

  return {
    /** Of the lines that have come. */
    codes,
    isTooLong: () => size > maxBytes,
    bytes: () => Buffer.concat(chunks, Math.min(size, maxBytes)),
    add(chunk: Buffer) {
      rest = Buffer.concat([rest, chunk])
      for (let isWhole = true; isWhole; ) {
        const at = rest.indexOf(sign)
        isWhole = at !== -1 && rest.length >= at + lineLength
        // The end may be the beginning of a line.
        const end = at === -1 ? Math.max(0, rest.length - sign.length) : at
        keep(rest.subarray(0, end))
        if (isWhole) codes.push(Number(rest.toString("latin1", at + sign.length, at + lineLength)))
        rest = rest.subarray(isWhole ? at + lineLength : end)
      }
      onChange()
    },
  }
}

export function watchCommand(channel: ClientChannel, mark: string, maxBytes: number): RunningCommand {
  const ended = Promise.withResolvers<RemoteCommandResult | undefined>()
  const takesNext = Promise.withResolvers<boolean>()
  let isEnded = false
  const end = (state: Pick<RemoteCommandResult, "exitCode" | "isCutOff">) => {
    if (isEnded) return
    isEnded = true
    ended.resolve({ ...state, stdout: stdout.bytes(), stderr: stderr.bytes() })
  }
  const look = () => {
    const [hasNoErrors, exitCode, refusal] = stdout.codes
    if (stdout.isTooLong() || stderr.isTooLong()) end({ exitCode: -1, isCutOff: true })
    if (exitCode === undefined || (!hasNoErrors && stderr.codes.length < 2)) return
    end({ exitCode })
    if (refusal === undefined) return
    stop()
    takesNext.resolve(refusal === 0)
  }
  const stdout = section(mark, maxBytes, look)
  const stderr = section(mark, maxBytes, look)
  const close = (exit?: number | null) => {
    takesNext.resolve(false)
    // A host names the exit of a shell that has ended, after all its output. Otherwise the connection is lost, perhaps
    // with the news that the command has begun.
    if (exit !== undefined && stdout.codes.length === 0) ended.resolve(undefined)
    else ended.reject(new Error("SSH-сервер прервал команду"))
  }
  const stop = () => {
    channel.off("data", stdout.add).off("close", close)
    channel.stderr.off("data", stderr.add)
  }
  // Whoever has cancelled the command no longer waits for it.
  ended.promise.catch(() => {})
  channel.on("data", stdout.add).on("close", close)
  channel.stderr.on("data", stderr.add)
  return { ended: ended.promise, takesNext: takesNext.promise }
}
