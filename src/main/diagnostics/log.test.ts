/*
 * Runs the log against real folders and checks what reaches the disk and what reaches the echo.
 * Each test gets its own log with a fresh folder, and the echoed lines are collected in an array,
 * so the two outputs can be compared. Writes are queued and not awaited, so a test waits for
 * `stopDiagnostics` before it looks at the file.
 */
import { mkdir, mkdtemp, readdir, readFile, stat, truncate, utimes, writeFile } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"
import { createDiagnostics, MAX_LOG_BYTES } from "./log.ts"

const setUp = async () => {
  const logs = await mkdtemp(join(homedir(), "logs-"))
  const folder = join(logs, "velto-code")
  const echoed: string[] = []
  const log = createDiagnostics((line) => echoed.push(line))
  const write = (count: number) => log.writeDiagnostic({ event: "agent", code: "abort-sent", count })
  const ownFile = async () => {
    await log.stopDiagnostics()
    // The new file's name starts with a date, which tells it from the one-letter runs.
    return join(folder, (await readdir(folder)).find((name) => /^\d{4}-[\dT-]+Z-\d+\.log$/.test(name))!)
  }
  return { logs, folder, echoed, log, write, ownFile }
}

test("a start keeps the nine newest runs and whatever is no run; the new file has every record, in order", async () => {
  const { logs, folder, log, write, ownFile } = await setUp()
  await mkdir(join(folder, "folder.log"), { recursive: true })
  const runs = [..."abcdefghijkl"].map((name) => `${name}.log`)
  // A higher index means an older file: "a" gets 1000 seconds, "l" 989.
  for (const [age, name] of [...runs, "notes.txt"].entries()) {
    await writeFile(join(folder, name), "")
    await utimes(join(folder, name), 1000 - age, 1000 - age)
  }

  await log.startDiagnostics(logs)
  const counts = [...Array(200).keys()]
  counts.forEach(write)

  const lines = (await readFile(await ownFile(), "utf8")).trimEnd().split("\n")
  const [first, ...rest] = lines.map((line) => JSON.parse(line))
  expect(first.code).toBe("diagnostics-started")
  expect(rest.map((record) => record.count)).toEqual(counts)
  // The dated name sorts before the letters, so `slice(1)` drops this run's file. Nine old ones,
  // "a" to "i", remain beside it.
  expect((await readdir(folder)).sort().slice(1)).toEqual([...runs.slice(0, 9), "folder.log", "notes.txt"].sort())
})

test("a line that would pass the cap is dropped, and a shorter one after it still fits", async () => {
  const { logs, echoed, log, write, ownFile } = await setUp()
  await log.startDiagnostics(logs)
  write(1)
  const file = await ownFile()
  // Leaves room for exactly one line as long as that of count 1. Count 10 needs one byte more and
  // is dropped; count 2 fills the file to the cap.
  await truncate(file, MAX_LOG_BYTES - `${echoed.at(-1)}\n`.length)
  write(10)
  write(2)
  await log.stopDiagnostics()
  expect((await stat(file)).size).toBe(MAX_LOG_BYTES)
  // The start record and counts 1, 10 and 2: a line dropped from the file is still echoed.
  expect(echoed).toHaveLength(4)
})

test("without a log folder the host runs on, and records reach the console", async () => {
  const { logs, folder, echoed, log, write } = await setUp()
  // A file in the folder's place makes `mkdir` fail.
  await writeFile(folder, "")
  await log.startDiagnostics(logs)
  write(1)
  expect(echoed.map((line) => JSON.parse(line).code)).toEqual(["diagnostics-start-failed", "abort-sent"])
})
