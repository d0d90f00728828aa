// An SFTP session with promises, and the difference between a host that refuses a step and one that is gone.
import type { FileEntryWithStats, SFTPWrapper, Stats } from "ssh2"
import { MAX_FILE_SIZE } from "../../../bridge/records/files.ts"
import { readBody } from "../../util/read-body.ts"
import { ask, type Callback, type Connection, openSession } from "./connection.ts"
import { ConnectionLostError, NoAnswerError, NoSessionError } from "./errors.ts"

const END_OF_FILE = 1
const NO_SUCH_FILE = 2
/** What OpenSSH sends and takes at once. */
const PIECE_BYTES = 255 * 1024
/** About 250,000 files. */
const MAX_LISTING_BYTES = 100_000_000
/** What an entry takes besides its names. */
const ENTRY_BYTES = 300

/** While an answer is due. The host takes the steps in turn, so any answer shows that it works on. */
const SILENCE_TIMEOUT_MS = 30_000

const NOT_OPENED = "SSH-сервер не открыл SFTP. Возможно, файлы запуска оболочки печатают там текст или ждут ввода."

/** A host may start SFTP through the login shell. Text in its place makes the library itself fail, with the connection. */
function explainOpening(error: unknown) {
  const isLost =
    error instanceof ConnectionLostError && !((error.cause as Error | undefined)?.cause instanceof TypeError)
  return isLost || error instanceof NoSessionError ? error : new Error(NOT_OPENED, { cause: error })
}

export type Sftp = Awaited<ReturnType<typeof openSftp>>

export async function openSftp(connection: Connection) {
  const opening = openSession<SFTPWrapper>(connection, (client, done) => client.sftp(done))
  const session = await opening.catch((error: unknown) => {
    throw explainOpening(error)
  })
  const ending = new AbortController()
  const ended = (cause?: unknown) => ending.abort(new ConnectionLostError(cause))
  session.on("error", ended).on("end", ended).on("close", ended)
  const closed = AbortSignal.any([connection.closed, ending.signal])

  let due = 0
  let silence: NodeJS.Timeout | undefined
  function heard() {
    clearTimeout(silence)
    if (due > 0) silence = setTimeout(() => ending.abort(new NoAnswerError()), SILENCE_TIMEOUT_MS)
  }

  async function step<Value = void>(call: (done: Callback<Value>) => unknown) {
    if (++due === 1) heard()
    try {
      return await ask(closed, call)
    } finally {
      due--
      heard()
    }
  }

  /** The library's own way trusts the size that a host names, and reads without end when that is 0. */
  async function* contentOf(path: string) {
    const handle = await step<Buffer>((done) => session.open(path, "r", done))
    try {
      for (let position = 0; ; ) {
        const piece = Buffer.allocUnsafe(PIECE_BYTES)
        const size = await step<number>((done) => session.read(handle, piece, 0, PIECE_BYTES, position, done))
        if (size === 0) return
        yield piece.subarray(0, size)
        position += size
      }
    } finally {
      await step((done) => session.close(handle, done))
    }
  }

  /** The library's own way collects entries for as long as a host sends them. */
  async function entriesOf(path: string) {
    const handle = await step<Buffer>((done) => session.opendir(path, done))
    const entries: FileEntryWithStats[] = []
    try {
      for (let size = 0; size <= MAX_LISTING_BYTES; ) {
        const piece = await unlessStatus(
          END_OF_FILE,
          step<FileEntryWithStats[]>((done) => session.readdir(handle, done)),
        )
        if (!piece) return entries
        for (const { filename, longname } of piece) size += ENTRY_BYTES + filename.length + longname.length
        entries.push(...piece)
      }
    } finally {
      await step((done) => session.close(handle, done))
    }
    throw new Error("В папке слишком много файлов")
  }

  async function write(handle: Buffer, data: Buffer) {
    for (let position = 0; position < data.length; position += PIECE_BYTES) {
      const size = Math.min(PIECE_BYTES, data.length - position)
      await step((done) => session.write(handle, data, position, size, position, done))
    }
  }

  /** Fails when the name is taken. A full disk leaves no part of the file behind. */
  async function create(path: string, bytes: Uint8Array, mode = 0o666) {
    const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
    const handle = await step<Buffer>((done) => session.open(path, "wx", { mode }, done))
    try {
      await write(handle, data).finally(() => step((done) => session.close(handle, done)))
    } catch (error) {
      await isDone(step((done) => session.unlink(path, done)))
      throw error
    }
  }

  return {
    closed,
    end: () => session.end(),
    lstat: (path: string) => step<Stats>((done) => session.lstat(path, done)),
    realpath: (path: string) => step<string>((done) => session.realpath(path, done)),
    readlink: (path: string) => step<string>((done) => session.readlink(path, done)),
    readdir: entriesOf,
    readFile: (path: string) => readBody(contentOf(path), MAX_FILE_SIZE),
    create,
    upload: (source: string, path: string, mode: number) =>
      step((done) => session.fastPut(source, path, { mode, step: heard }, done)),
    chmod: (path: string, mode: number) => step((done) => session.chmod(path, mode, done)),
    mkdir: (path: string) => step((done) => session.mkdir(path, done)),
    /** Fails when the new name is taken. */
    rename: (from: string, to: string) => step((done) => session.rename(from, to, done)),
    renameOver: (from: string, to: string) => step((done) => session.ext_openssh_rename(from, to, done)),
    unlink: (path: string) => step((done) => session.unlink(path, done)),
    rmdir: (path: string) => step((done) => session.rmdir(path, done)),
  }
}

const statusOf = (error: unknown) => (error as { code?: unknown }).code

export const isRefusal = (error: unknown) => typeof statusOf(error) === "number"

/** Nothing when the host refuses the step. A lost connection is passed on: it must not read as a missing file. */
export const unlessRefused = <Value>(step: Promise<Value>) =>
  step.catch((error: unknown) => {
    if (!isRefusal(error)) throw error
    return undefined
  })

export const isDone = async (step: Promise<unknown>) => (await unlessRefused(step.then(() => true))) === true

const unlessStatus = <Value>(status: number, step: Promise<Value>) =>
  step.catch((error: unknown) => {
    if (statusOf(error) !== status) throw error
    return undefined
  })

export const unlessAbsent = <Value>(step: Promise<Value>) => unlessStatus(NO_SUCH_FILE, step)

/** One plain entry of a folder on the host. */
export const isSafeEntryName = (name: string) => name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name)
