// Lock directories for promise-style code: exclusion between processes of one user, with timings that a caller may set.
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import * as LockDirectory from "./lock-directory.ts"

interface Global {
  readonly state: string
}

let known: Global | undefined

/** Records the state directory, below which locks lie unless a caller names another place. */
export const setGlobal = (global: Global) => {
  known = global
}

export const lockRoot = () => {
  if (!known) throw new Error("Flock global not set")
  return join(known.state, "locks")
}

export interface Wait {
  readonly key: string
  /** The number of the attempt that failed, from 1. */
  readonly attempt: number
  /** How long the wait that begins now will last, and how long those before it did. */
  readonly delay: number
  readonly waited: number
}

export interface Options {
  /** Where the lock lies. */
  readonly dir?: string | undefined
  readonly staleMs?: number | undefined
  /** Takes the lock at once from a process of this host that has ended. */
  readonly checksProcess?: boolean | undefined
  readonly timeoutMs?: number | undefined
  readonly baseDelayMs?: number | undefined
  readonly maxDelayMs?: number | undefined
  readonly signal?: AbortSignal | undefined
  readonly onWait?: ((wait: Wait) => void | Promise<void>) | undefined
}

export interface Lock extends AsyncDisposable {
  readonly release: () => Promise<void>
}

const throwIfAborted = (signal: AbortSignal | undefined) => {
  if (signal?.aborted) throw signal.reason ?? new Error("Aborted")
}

const jitter = (delay: number) => {
  const most = Math.floor(delay * 0.3)
  return Math.max(0, delay - most + Math.floor(Math.random() * (2 * most + 1)))
}

/** Waits for the lock of a key and holds it until it is released. Who holds a lock and asks again waits for itself. */
export const acquire = async (key: string, options: Options = {}): Promise<Lock> => {
  const { signal, onWait } = options
  const { staleMs = LockDirectory.defaults.staleMs, timeoutMs = LockDirectory.defaults.timeoutMs } = options
  const { baseDelayMs = LockDirectory.defaults.baseDelayMs, maxDelayMs = LockDirectory.defaults.maxDelayMs } = options
  throwIfAborted(signal)
  const directory = await LockDirectory.prepare(options.dir ?? lockRoot(), key)
  const deadline = performance.now() + timeoutMs
  let next = baseDelayMs
  let waited = 0
  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal)
    const held = await take(directory, staleMs, options.checksProcess)
    if (held) return keep(held, staleMs)
    if (performance.now() >= deadline) throw new Error(`Timed out waiting for lock: ${key}`)
    const delay = jitter(next)
    await onWait?.({ key, attempt, delay, waited })
    // The sleep fails only when it is aborted, which the next round reports with the signal's own reason.
    await sleep(delay, undefined, { signal }).catch(() => {})
    waited += delay
    next = Math.min(maxDelayMs, Math.floor(next * LockDirectory.delayGrowth))
  }
}

const take = async (directory: string, staleMs: number, checksProcess?: boolean) => {
  try {
    return await LockDirectory.attempt(directory, staleMs, checksProcess)
  } catch (error) {
    if (!(error instanceof LockDirectory.Compromised)) throw error
    throw new Error(`Lock acquired but ${error.message} (possible compromise).`, { cause: error })
  }
}

const keep = (held: LockDirectory.Held, staleMs: number): Lock => {
  const heartbeat = setInterval(() => void LockDirectory.touch(held), LockDirectory.heartbeatInterval(staleMs))
  heartbeat.unref()
  const release = async () => {
    clearInterval(heartbeat)
    await confirm(held)
    await LockDirectory.remove(held)
  }
  return { release, [Symbol.asyncDispose]: release }
}

const refusals = {
  missing: "lock is compromised (metadata missing)",
  unparsable: "lock is compromised (metadata invalid)",
  malformed: "lock token mismatch (not the owner)",
  foreign: "lock token mismatch (not the owner)",
}

const confirm = async (held: LockDirectory.Held) => {
  try {
    await LockDirectory.confirm(held)
  } catch (error) {
    if (!(error instanceof LockDirectory.Refused)) throw error
    throw new Error(`Refusing to release: ${refusals[error.reason]}.`, { cause: error })
  }
}

/** Runs a function while holding the lock. */
export const withLock = async <A>(key: string, run: () => A | Promise<A>, options: Options = {}): Promise<A> => {
  await using _lock = await acquire(key, options)
  throwIfAborted(options.signal)
  return await run()
}

/** Holds the lock until the scope closes. Interrupting the task ends the wait. */
export const effect = Effect.fn("Flock.effect")(function* (key: string, options: Omit<Options, "signal"> = {}) {
  yield* Effect.acquireRelease(
    Effect.withSpan(acquireInterruptibly(key, options), "Flock.acquire", { attributes: { key } }),
    (lock) => Effect.withSpan(Effect.promise(lock.release), "Flock.release"),
    { interruptible: true },
  )
})

const acquireInterruptibly = (key: string, options: Options) =>
  Effect.callback<Lock>((resume, signal) => {
    const lock = acquire(key, { ...options, signal })
    lock.then(
      (value) => resume(Effect.succeed(value)),
      (error) => resume(Effect.die(error)),
    )
    // The last attempt may have succeeded just before the interruption: nobody else would release that lock.
    const giveBack = async () => (await lock.catch(() => undefined))?.release()
    return Effect.promise(giveBack)
  })
