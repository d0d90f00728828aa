/*
 * Tries the lock on real directories, first between child processes and then within this one. The
 * children report through their streams: times on standard output, waiting on standard error. The
 * tests await these signals before they release a lock or kill its holder, so that the contention
 * is certain. An empty lock folder at the end shows that each lock was removed.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { Effect, Fiber } from "effect"
import { describe, expect, it, onTestFinished } from "vitest"
import { eventually } from "../testing/eventually.ts"
import * as Flock from "./flock.ts"

const folder = () => mkdtempSync(join(tmpdir(), "locks-"))
/**
 * Takes the first entry of the folder, so it works only while exactly one lock lies there.
 */
const metadata = (dir: string) => join(dir, readdirSync(dir)[0]!, "meta.json")

const staleMs = 2000

const contender = (dir: string, rounds: number) => {
  const script = join(import.meta.dirname, "../testing/lock-contender.ts")
  const child = spawn(process.execPath, [script, dir, String(staleMs), String(rounds)])
  onTestFinished(() => void child.kill("SIGKILL"))
  // Listening starts with the process: an exit that came before the listener would be missed, and
  // the await would never end.
  const exited = once(child, "exit")
  return { child, output: text(child.stdout), problems: text(child.stderr), exited }
}

describe("between processes", () => {
  it("one works while the others wait", async () => {
    const dir = folder()
    const lock = await Flock.acquire("shared", { dir, staleMs })
    const others = [contender(dir, 10), contender(dir, 10)]
    // Both children have reported that they wait before the lock is released, so neither can find
    // it free at first.
    await Promise.all(others.map(({ child }) => once(child.stderr, "data")))
    // Read before the release, because a child may get the lock before the release has returned
    // here.
    const released = Date.now()
    await lock.release()
    for (const { exited, output } of others) {
      expect(await exited).toEqual([0, null])
      const times = (await output).trim().split("\n").map(Number)
      expect(times).toHaveLength(10)
      expect(times[0]).toBeGreaterThanOrEqual(released)
    }
    expect(readdirSync(dir)).toEqual([])
  })

  it("a killed holder is replaced after the stale time, by one at a time", async () => {
    const dir = folder()
    const holder = contender(dir, 0)
    await once(holder.child.stdout, "data")
    const others = Array.from({ length: 5 }, () => contender(dir, 3))
    await Promise.all(others.map(({ child }) => once(child.stderr, "data")))
    // Of the 2000 ms, up to about 667 may have passed since the last heartbeat at this moment.
    // Some 1333 remain, so the bound of 1000 below leaves slack.
    const killed = Date.now()
    // This signal can't be caught, so the holder has no chance to remove its lock.
    holder.child.kill("SIGKILL")
    for (const { exited, output, problems } of others) {
      // Matching the whole of standard error makes an unexpected message fail the test, even when
      // the exit code is 0.
      expect([await exited, await problems]).toEqual([[0, null], expect.stringMatching(/^(waiting\n)+$/)])
      const times = (await output).trim().split("\n").map(Number)
      // The last heartbeat may be a third of the stale time older than the kill.
      expect(times[0]! - killed).toBeGreaterThan(1000)
    }
    expect(readdirSync(dir)).toEqual([])
  }, 120_000)
})

it("fails without a place for locks", async () => {
  await expect(Flock.acquire("key")).rejects.toThrow("Flock global not set")
})

it("waits longer from attempt to attempt, up to the timeout", async () => {
  const dir = folder()
  // A timeout of 0 still gets a free lock, since the deadline is checked only after a failed
  // attempt.
  await using _lock = await Flock.acquire("key", { dir, timeoutMs: 0 })
  for (const timeoutMs of [0, 20]) {
    await expect(Flock.acquire("key", { dir, timeoutMs })).rejects.toThrow("Timed out waiting for lock: key")
  }

  const waits: Array<Flock.Wait> = []
  const enough = new AbortController()
  const onWait = (wait: Flock.Wait) => {
    // The push returns the new length, so the sixth wait aborts. The callback is awaited before
    // the sleep, which then ends at once, and the next round throws the reason before another
    // attempt.
    if (waits.push(wait) === 6) enough.abort(new Error("enough"))
  }
  const options = { dir, baseDelayMs: 10, maxDelayMs: 40, onWait, signal: enough.signal }
  await expect(Flock.acquire("key", options)).rejects.toThrow("enough")
  let waited = 0
  for (const [index, wait] of waits.entries()) {
    // Without jitter a delay grows about 1.7 times, rounded down: 10, 17, 28. The next would be
    // 47, which the maximum cuts to 40.
    const expected = [10, 17, 28][index] ?? 40
    // The time waited is the sum of the announced delays and not a measured time, so it can be
    // compared exactly.
    expect(wait).toMatchObject({ key: "key", attempt: index + 1, waited })
    // Jitter moves a delay by at most 30 percent, rounded down: 28 becomes 20 to 36.
    expect(Math.abs(wait.delay - expected)).toBeLessThanOrEqual(expected * 0.3)
    waited += wait.delay
  }
})

it("stops waiting when it is aborted, with the signal's reason", async () => {
  const dir = folder()
  await using _lock = await Flock.acquire("key", { dir })
  const controller = new AbortController()
  const waiting = Flock.acquire("key", {
    dir,
    signal: controller.signal,
    onWait: () => controller.abort(new Error("enough")),
  })
  await expect(waiting).rejects.toThrow("enough")
  // An aborted signal is noticed before anything is attempted, so even a free lock is not taken.
  await expect(Flock.acquire("free", { dir, signal: controller.signal })).rejects.toThrow("enough")
  expect(readdirSync(dir)).toHaveLength(1)
})

// The first row removes the metadata. The third is valid JSON without a token and gives the same
// message as a token of somebody else.
it.each([
  [undefined, "lock is compromised (metadata missing)"],
  ["{", "lock is compromised (metadata invalid)"],
  ["null", "lock token mismatch (not the owner)"],
  ['{"token":"theirs","pid":1,"hostname":"h","createdAt":""}', "lock token mismatch (not the owner)"],
])("doesn't release a lock whose metadata is %s", async (content, message) => {
  const dir = folder()
  const lock = await Flock.acquire("key", { dir })
  const path = metadata(dir)
  if (content === undefined) rmSync(path)
  else writeFileSync(path, content)
  await expect(lock.release()).rejects.toThrow(`Refusing to release: ${message}.`)
  // Ownership is confirmed before the removal, so a refused release leaves the directory where it
  // is.
  expect(readdirSync(dir)).toHaveLength(1)
})

it("touches the heartbeat for as long as it holds the lock", async () => {
  const dir = folder()
  await using _lock = await Flock.acquire("key", { dir, staleMs: 300 })
  const heartbeat = join(dir, readdirSync(dir)[0]!, "heartbeat")
  // With its time set back to 1970, the file shows a later touch as any time above 0.
  utimesSync(heartbeat, 0, 0)
  await eventually(() => expect(statSync(heartbeat).mtimeMs).toBeGreaterThan(0))
})

it("holds a lock for a scope, and none after an interrupted wait", async () => {
  const dir = folder()
  const held = Effect.scoped(
    Effect.andThen(
      Flock.effect("key", { dir }),
      Effect.sync(() => readdirSync(dir).length),
    ),
  )
  expect(await Effect.runPromise(held)).toBe(1)
  expect(readdirSync(dir)).toEqual([])

  // Interrupted at every moment of taking a free lock.
  for (let delay = 0; delay < 3; delay += 0.1) {
    // The scope stays open for good once the lock is taken, so only the interruption can end it.
    const fiber = Effect.runFork(Effect.scoped(Effect.andThen(Flock.effect("key", { dir }), Effect.never)))
    const end = performance.now() + delay
    // Timers are too coarse for tenths of a millisecond. Each turn of this loop lets the file
    // operations of the attempt go on.
    while (performance.now() < end) await new Promise(setImmediate)
    // The interruption waits for the cleanup, including the return of a lock that was won too
    // late, so the folder can be checked at once.
    await Effect.runPromise(Fiber.interrupt(fiber))
    expect(readdirSync(dir)).toEqual([])
  }
})
