/*
 * Replaces fifty files at once while a timer watches their names, then ends the replacement either
 * way. The real disk is used, so the result is read back from the folder.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../testing/git-repository.ts"
import { begin } from "./replace-files.ts"

it.each([
  ["undo", "old"],
  ["finish", "new"],
] as const)("until its replacement ends with %s, a file is never missing, and then it is %s", async (end, expected) => {
  const names = Array.from({ length: 50 }, (_, index) => `${index}.ts`)
  const files = (text: string) => temporaryFolder(Object.fromEntries(names.map((name) => [name, text])))
  const [root, versions] = [files("old"), files("new")]
  const missing = new Set<string>()
  // Runs between the asynchronous steps of `put`, which links the old file before renaming over
  // it. Moving it away first would leave a gap to be seen here.
  const watching = setInterval(() => {
    for (const name of names) if (!existsSync(join(root, name))) missing.add(name)
  })
  const changes = begin(root)
  const put = (name: string) => changes.put(Buffer.from(join(versions, name)), Buffer.from(join(root, name)))
  await Promise.all(names.map(put))
  await changes[end]()
  clearInterval(watching)
  expect([...missing]).toEqual([])
  expect(new Set(names.map((name) => readFileSync(join(root, name), "utf8")))).toEqual(new Set([expected]))
  // A kept `.old` file left behind would make more than fifty.
  expect(readdirSync(root)).toHaveLength(names.length)
})
