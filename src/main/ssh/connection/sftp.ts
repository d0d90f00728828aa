// An SFTP session with promises, and the difference between a host that refuses a step and one that is gone.
import type { FileEntryWithStats, SFTPWrapper, Stats } from "ssh2"
import { ask, type Callback, type Connection } from "./connection.ts"
import { ConnectionLostError } from "./errors.ts"

const NO_SUCH_FILE = 2

export type Sftp = Awaited<ReturnType<typeof openSftp>>

export async function openSftp({ client, closed: connectionClosed }: Connection) {
  const session = await ask<SFTPWrapper>(connectionClosed, (done) => client.sftp(done))
  const ending = new AbortController()
  const ended = (cause?: unknown) => ending.abort(new ConnectionLostError(cause))
  session.on("error", ended).on("end", ended).on("close", ended)
  const closed = AbortSignal.any([connectionClosed, ending.signal])
  const step = <Value = void>(call: (done: Callback<Value>) => unknown) => ask(closed, call)

  return {
    closed,
    end: () => session.end(),
    lstat: (path: string) => step<Stats>((done) => session.lstat(path, done)),
    realpath: (path: string) => step<string>((done) => session.realpath(path, done)),
    readlink: (path: string) => step<string>((done) => session.readlink(path, done)),
    readdir: (path: string) => step<FileEntryWithStats[]>((done) => session.readdir(path, done)),
    readFile: (path: string) => step<Buffer>((done) => session.readFile(path, done)),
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
