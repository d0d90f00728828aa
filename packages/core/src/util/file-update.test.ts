/*
 * Runs atomic writes and locked updates on real files in fresh temporary folders, then checks
 * contents, modes and folder listings. Pairs of a file and a link to it show that both functions
 * act on the file behind the link.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { updateFile } from "./file-update.ts"
import { writeAtomic } from "./write-atomic.ts"

const folder = () => mkdtempSync(join(tmpdir(), "update-"))
const mode = (path: string) => statSync(path).mode & 0o777

it("replaces the file that a link names and keeps its mode", async () => {
  const root = folder()
  const [file, link] = [join(root, "file"), join(root, "link")]
  writeFileSync(file, "old")
  chmodSync(file, 0o640)
  symlinkSync("file", link)
  await writeAtomic(link, "new")
  expect(readFileSync(file, "utf8")).toBe("new")
  expect(mode(file)).toBe(0o640)
  await writeAtomic(link, "secret", { mode: 0o600 })
  expect(mode(file)).toBe(0o600)
  // The link has not been replaced by a file, and nothing else is left beside the two.
  expect(readdirSync(root).sort()).toEqual(["file", "link"])
})

it("leaves nothing behind when it fails", async () => {
  const root = folder()
  mkdirSync(join(root, "taken", "inside"), { recursive: true })
  await expect(writeAtomic(join(root, "taken"), "text")).rejects.toThrow()
  expect(readdirSync(root)).toEqual(["taken"])
})

it.effect("changes of one file wait for each other, whatever path names it", () =>
  Effect.gen(function* () {
    const root = folder()
    const [file, link] = [join(root, "file"), join(root, "link")]
    symlinkSync("file", link)
    // Even numbers go through the file, odd ones through the link. The yield lets other updates
    // run between read and write: without one lock for both paths, two could start from the same
    // text and a number would be lost.
    const append = (index: number) =>
      updateFile(index % 2 ? link : file, (text = "") => Effect.as(Effect.yieldNow, `${text}${index},`))
    yield* Effect.forEach(Array.from({ length: 20 }).keys(), append, { concurrency: "unbounded" })
    // The text ends in a comma, so the last piece is empty and would be read as an extra 0.
    const numbers = readFileSync(file, "utf8").split(",").slice(0, -1).map(Number)
    expect(numbers.toSorted((a, b) => a - b)).toEqual([...Array.from({ length: 20 }).keys()])
  }),
)

it.effect("writes nothing over a file that it can't read", () =>
  Effect.gen(function* () {
    const file = join(folder(), "latin")
    // The byte E9 opens a longer UTF-8 sequence that doesn't follow, so this file fails in
    // decoding, while the folder fails in the read itself.
    writeFileSync(file, "caf\xE9", "latin1")
    for (const path of [folder(), file]) {
      const error = yield* Effect.flip(updateFile(path, () => Effect.succeed("text")))
      expect(error._tag).toBe("FileUpdateError")
    }
  }),
)
