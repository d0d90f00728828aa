/*
 * Plays the other processes by hand: the tests create lock directories, files and breakers
 * themselves, set their times back, and see whether an attempt takes the lock. The `attempt`
 * helper fixes the staleness limit at 60 seconds, so ages of 59 and 61 lie on either side of it.
 * Each case prepares a folder of its own, so no lock is shared between them.
 */
import { spawnSync } from "node:child_process"
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs"
import { hostname, tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "vitest"
import * as LockDirectory from "./lock-directory.ts"

const prepare = () => LockDirectory.prepare(mkdtempSync(join(tmpdir(), "locks-")), "key")
const attempt = (directory: string) => LockDirectory.attempt(directory, 60_000)
const age = (path: string, seconds: number) =>
  utimesSync(path, Date.now() / 1000 - seconds, Date.now() / 1000 - seconds)

it("writes the format that other processes read", async () => {
  const directory = await prepare()
  // Processes meet at a lock only when they derive the same name from its key, so the name is
  // pinned as text.
  expect(directory).toMatch(/[/\\]a62f2225bf70bfaccbc7f1ef2a397836717377de\.lock$/)
  const held = await attempt(directory)
  expect(readdirSync(directory).sort()).toEqual(["heartbeat", "meta.json"])
  const meta = JSON.parse(readFileSync(join(directory, "meta.json"), "utf8"))
  expect(Object.keys(meta)).toEqual(["token", "pid", "hostname", "createdAt"])
  expect(meta).toMatchObject({ token: held!.token, pid: process.pid })
})

// The newest sign of life counts: the heartbeat, else the metadata, else the directory itself.
it.each([
  { files: { heartbeat: 59, "meta.json": 900 }, own: 900, taken: false },
  { files: { heartbeat: 61, "meta.json": 0 }, own: 0, taken: true },
  { files: { "meta.json": 59 }, own: 900, taken: false },
  { files: { "meta.json": 61 }, own: 0, taken: true },
  { files: {}, own: 59, taken: false },
  { files: {}, own: 61, taken: true },
])("a lock with $files, itself touched $own seconds ago, is taken over: $taken", async ({ files, own, taken }) => {
  const directory = await prepare()
  mkdirSync(directory)
  for (const [name, seconds] of Object.entries(files)) {
    writeFileSync(join(directory, name), "")
    age(join(directory, name), seconds)
  }
  // This comes last, because creating the files above renews the directory's own time.
  age(directory, own)
  expect(Boolean(await attempt(directory))).toBe(taken)
  expect(existsSync(`${directory}.breaker`)).toBe(false)
})

/**
 * `spawnSync` returns after the child has exited, so this ID belongs to no running process unless
 * the system has given it out again.
 */
const { pid: ended } = spawnSync(process.execPath, ["--version"])

it.each([
  { pid: ended, hostname: hostname(), taken: true },
  { pid: ended, hostname: "elsewhere", taken: false },
  { pid: process.pid, hostname: hostname(), taken: false },
])("a fresh lock is taken only from a process of this host that has ended: %#", async ({ taken, ...holder }) => {
  const directory = await prepare()
  mkdirSync(directory)
  // The file is fresh, so only the check of the process can free the lock. All four fields are
  // there because metadata that fails to decode never counts as an ended holder.
  writeFileSync(join(directory, "meta.json"), JSON.stringify({ token: "", createdAt: "", ...holder }))
  expect(Boolean(await LockDirectory.attempt(directory, 60_000, true))).toBe(taken)
})

it("waits for another process that is breaking the lock, and clears up after one that died over it", async () => {
  const directory = await prepare()
  const breaker = `${directory}.breaker`
  for (const path of [directory, breaker]) mkdirSync(path)
  age(directory, 61)
  expect(await attempt(directory)).toBeUndefined()
  expect(existsSync(breaker)).toBe(true)
  // The next attempt only removes the old breaker and still answers undefined; the one after it
  // creates its own and takes the lock.
  age(breaker, 61)
  expect(await attempt(directory)).toBeUndefined()
  expect(await attempt(directory)).toBeDefined()
})

it("leaves a lock alone that another process took over while it was being taken", async () => {
  const directory = await prepare()
  const created = () => {
    // Node makes the directory on a thread of its pool, so it appears even while the loop below
    // blocks this one, and the test can act before the attempt writes its heartbeat.
    const taking = attempt(directory)
    // The attempt cannot go on before this thread is free again.
    while (!existsSync(directory)) {}
    return taking
  }
  const replaced = created()
  writeFileSync(join(directory, "heartbeat"), "theirs")
  await expect(replaced).rejects.toThrow("heartbeat already existed")
  expect(readFileSync(join(directory, "heartbeat"), "utf8")).toBe("theirs")

  rmSync(directory, { recursive: true })
  const removed = created()
  rmSync(directory, { recursive: true })
  await expect(removed).rejects.toBeInstanceOf(LockDirectory.Compromised)
  expect(existsSync(directory)).toBe(false)
})
