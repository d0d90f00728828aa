// An SFTP session with promises, and the difference between a host that refuses a step and one that is gone.
import type { FileEntryWithStats, SFTPWrapper, Stats } from "ssh2"
import { MAX_FILE_SIZE } from "../../../bridge/records/files.ts"
import { readBody } from "../../util/read-body.ts"
import { ask, type Callback, type Connection } from "./connection.ts"
import { ConnectionLostError } from "./errors.ts"

const NO_SUCH_FILE = 2
/** What OpenSSH sends in one answer. */
const READ_BYTES = 255 * 1024

export type Sftp = Awaited<ReturnType<typeof openSftp>>

export async function openSftp({ client, closed: connectionClosed }: Connection) {
  const session = await ask<SFTPWrapper>(connectionClosed, (done) => client.sftp(done))
  const ending = new AbortController()
  const ended = (cause?: unknown) => ending.abort(new ConnectionLostError(cause))
  session.on("error", ended).on("end", ended).on("close", ended)
  const closed = AbortSignal.any([connectionClosed, ending.signal])
  const step = <Value = void>(call: (done: Callback<Value>) => unknown) => ask(closed, call)

  /** The library's own way trusts the size that a host names, and reads without end when that is 0. */
  async function* contentOf(path: string) {
    const handle = await step<Buffer>((done) => session.open(path, "r", done))
    try {
      for (let position = 0; ; ) {
        const piece = Buffer.allocUnsafe(READ_BYTES)
        const size = await step<number>((done) => session.read(handle, piece, 0, READ_BYTES, position, done))
        if (size === 0) return
        yield piece.subarray(0, size)
        position += size
      }
    } finally {
      await step((done) => session.close(handle, done))
    }
  }

  return {
    closed,
    end: () => session.end(),
    lstat: (path: string) => step<Stats>((done) => session.lstat(path, done)),
    realpath: (path: string) => step<string>((done) => session.realpath(path, done)),
    readlink: (path: string) => step<string>((done) => session.readlink(path, done)),
    readdir: (path: string) => step<FileEntryWithStats[]>((done) => session.readdir(path, done)),
    readFile: (path: string) => readBody(contentOf(path), MAX_FILE_SIZE),
    /** Fails when the name is taken. */
    create: (path: string, bytes: Uint8Array, mode = 0o666) => {
      const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
      return step((done) => session.writeFile(path, data, { flag: "wx", mode }, done))
    },
    upload: (source: string, path: string, mode: number) =>
      step((done) => session.fastPut(source, path, { mode }, done)),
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

/** Nothing when the host refuses the step. A lost connection is passed on: it must not read as a missing file. */
export const unlessRefused = <Value>(step: Promise<Value>) =>
  step.catch((error: unknown) => {
    if (typeof statusOf(error) !== "number") throw error
    return undefined
  })

export const isDone = async (step: Promise<unknown>) => (await unlessRefused(step.then(() => true))) === true

export const unlessAbsent = <Value>(step: Promise<Value>) =>
  step.catch((error: unknown) => {
    if (statusOf(error) !== NO_SUCH_FILE) throw error
    return undefined
  })

/** One plain entry of a folder on the host. */
export const isSafeEntryName = (name: string) => name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name)
