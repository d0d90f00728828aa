// What a lock is on disk, and the only code that takes, breaks and gives one back. The lock is a directory: whoever
// creates it holds it for as long as the heartbeat file inside is touched. How long to wait is left to the callers.

import { randomUUID } from "node:crypto"
import { mkdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises"
import { hostname } from "node:os"
import { join } from "node:path"
import { Schema } from "effect"
import * as Hash from "./hash.ts"
import { processExists } from "./process-tree.ts"

export interface Held {
  readonly directory: string
  /** Drawn for this acquisition: tells this holder from one that has taken the lock over. */
  readonly token: string
}

export const defaults = { staleMs: 60_000, timeoutMs: 300_000, baseDelayMs: 100, maxDelayMs: 2_000 }
export const delayGrowth = 1.7
export const heartbeatInterval = (staleMs: number) => Math.max(100, Math.floor(staleMs / 3))

const Meta = Schema.Struct({
  token: Schema.String,
  pid: Schema.Number,
  hostname: Schema.String,
  createdAt: Schema.String,
})

/** Another process took the lock over while this one was still taking it. */
export class Compromised extends Error {}

/** The lock is no longer the caller's, so it was left as it is. */
export class Refused extends Error {
  readonly reason: "missing" | "unparsable" | "malformed" | "foreign"

  constructor(reason: Refused["reason"], cause?: unknown) {
    super(`The lock's metadata is ${reason}`, { cause })
    this.reason = reason
  }
}

const failedWith = (error: unknown, ...codes: ReadonlyArray<string>) =>
  codes.includes((error as NodeJS.ErrnoException).code ?? "")
const isAbsent = (error: unknown) => failedWith(error, "ENOENT", "ENOTDIR")

/** Makes the folder for locks and names the lock of a key in it. */
export const prepare = async (root: string, key: string) => {
  await mkdir(root, { recursive: true })
  return join(root, `${Hash.fast(key)}.lock`)
}

/** Takes the lock if it is free or its holder is gone: silent for too long, or with `checksProcess`, known to have ended. */
export const attempt = async (directory: string, staleMs: number, checksProcess = false): Promise<Held | undefined> => {
  const isLeft = async () => (await isStale(directory, staleMs)) || (checksProcess && (await hasEnded(directory)))
  const created = (await create(directory)) || ((await isLeft()) && (await replaceStale(directory, staleMs, isLeft)))
  if (!created) return undefined
  const token = randomUUID()
  const meta: typeof Meta.Type = { token, pid: process.pid, hostname: hostname(), createdAt: new Date().toISOString() }
  await claim(directory, "heartbeat", "")
  await claim(directory, "meta.json", JSON.stringify(meta, null, 2))
  return { directory, token }
}

const create = async (directory: string) => {
  try {
    await mkdir(directory, { mode: 0o700 })
    return true
  } catch (error) {
    if (failedWith(error, "EEXIST")) return false
    throw error
  }
}

/** Files are created exclusively: of two processes that both believe to have the directory, one learns better here. */
const claim = async (directory: string, name: string, text: string) => {
  try {
    await writeFile(join(directory, name), text, { flag: "wx" })
  } catch (error) {
    if (isAbsent(error) || failedWith(error, "EEXIST")) throw new Compromised(`${name} already existed`)
    await rm(directory, { recursive: true, force: true })
    throw error
  }
}

const modified = async (path: string) => {
  try {
    return (await stat(path)).mtimeMs
  } catch (error) {
    if (isAbsent(error)) return undefined
    throw error
  }
}

const isStale = async (directory: string, staleMs: number) => {
  const now = Date.now()
  const touched =
    (await modified(join(directory, "heartbeat"))) ??
    (await modified(join(directory, "meta.json"))) ??
    (await modified(directory))
  return touched !== undefined && now - touched > staleMs
}

/** Whether the holder was a process of this host that is no more. Where that can't be told, the heartbeat decides. */
const hasEnded = async (directory: string) => {
  const holder = await readMeta(directory).catch(() => undefined)
  return holder?.hostname === hostname() && !processExists(holder.pid)
}

/**
 * Puts a new directory in a stale lock's place. Only the process that created the breaker directory may, and it looks
 * again first. The stale lock goes in one step, into the breaker: a process that was halted here for so long that
 * others removed its breaker finds no place to move a lock to, and so leaves the one that lives by now alone.
 */
const replaceStale = async (directory: string, staleMs: number, isLeft: () => Promise<boolean>) => {
  const breaker = `${directory}.breaker`
  const removeBreaker = () => rm(breaker, { recursive: true, force: true }).catch(() => {})
  if (!(await create(breaker))) {
    const created = await modified(breaker)
    if (created !== undefined && Date.now() - created > staleMs) await removeBreaker()
    return false
  }
  try {
    if (!(await isLeft())) return false
    await rename(directory, join(breaker, "stale"))
    return await create(directory)
  } catch (error) {
    // Someone else was faster. Windows says EPERM or EBUSY for a place that is taken and for an open file.
    if (isAbsent(error) || failedWith(error, "EEXIST", "ENOTEMPTY", "EPERM", "EBUSY")) return false
    throw error
  } finally {
    await removeBreaker()
  }
}

/** Shows that the holder lives. A failure is ignored: the next touch may succeed, and a lost lock shows on release. */
export const touch = async ({ directory }: Held) => {
  const now = new Date()
  await utimes(join(directory, "heartbeat"), now, now).catch(() => {})
}

/** Fails with `Refused` unless the lock is still the caller's. */
export const confirm = async (held: Held) => {
  // A holder that is overdue renews its claim, so that nobody breaks the lock between this look and the removal.
  await touch(held)
  const { token } = await readMeta(held.directory)
  if (token !== held.token) throw new Refused("foreign")
}

const readMeta = async (directory: string) => {
  const text = await readFile(join(directory, "meta.json"), "utf8").catch((error) => {
    throw isAbsent(error) ? new Refused("missing") : error
  })
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw new Refused("unparsable", error)
  }
  try {
    return Schema.decodeUnknownSync(Meta)(value)
  } catch (error) {
    throw new Refused("malformed", error)
  }
}

/** Frees a lock that was confirmed. */
export const remove = async ({ directory }: Held) => {
  // The oldest file goes first: alone in the directory it would make a long-held lock look stale.
  await rm(join(directory, "meta.json"), { force: true })
  await rm(directory, { recursive: true, force: true })
}
