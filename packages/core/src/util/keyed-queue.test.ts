/*
 * Overlaps tasks on purpose, through a promise that the test settles itself and through appends by
 * two names of one file, and judges the turns by what the tasks leave behind.
 */
import { mkdtemp, readFile, symlink, writeFile } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"
import { createKeyedQueue, withPathLock } from "./keyed-queue.ts"

test("a task waits for those of its own key only, also when they fail", async () => {
  const queue = createKeyedQueue()
  const gate = Promise.withResolvers<void>()
  const ran: string[] = []
  const first = queue("a", () => gate.promise)
  const second = queue("a", () => ran.push("a"))
  // Awaiting "b" while the gate is still shut would hang if keys blocked each other.
  await queue("b", () => ran.push("b"))
  gate.reject(new Error("broken"))
  await expect(first).rejects.toThrow("broken")
  await second
  expect(ran).toEqual(["b", "a"])
})

test("changes through a file's name and through a link to it lose nothing and keep each caller's order", async () => {
  const folder = await mkdtemp(join(homedir(), "lock-"))
  const [file, link] = [join(folder, "file"), join(folder, "link")]
  await writeFile(file, "")
  await symlink(file, link)
  // Each append rewrites the whole file from what it read, so two that overlapped would drop a
  // character: ten digits plus ten "x" must give 20.
  const append = (path: string, text: string) =>
    withPathLock(path, async () => writeFile(path, (await readFile(path, "utf8")) + text))
  await Promise.all([..."0123456789"].flatMap((digit) => [append(file, digit), append(link, "x")]))
  const text = await readFile(file, "utf8")
  expect([text.length, text.replaceAll("x", "")]).toEqual([20, "0123456789"])
})
