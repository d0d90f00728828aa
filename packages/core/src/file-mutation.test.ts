/*
 * Runs the file operations on real files in fresh temporary folders, then reads the disk to check
 * it against what they reported. The tests share one compiled layer through `provide`, except the
 * one about failing writes, which builds the service from `FileMutation.make` over a file system
 * that stops half-way. Expected failures are turned into values with `Effect.flip`, so an
 * operation that succeeds by mistake fails the test.
 */
import { existsSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect, Fiber, PlatformError } from "effect"
import { expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as FileMutation from "./file-mutation.ts"
import * as FSUtil from "./fs-util.ts"
import { withFileLock } from "./util/file-update.ts"

const provide = Effect.provide(LayerNode.compile(FileMutation.node))
const { use } = FileMutation

/**
 * Each call makes a folder of its own, so no two tests meet in one file. `realpathSync` is needed
 * because an operation refuses a canonical path that resolves to another place, as a temporary
 * folder behind a link would. Without content no file is written, and a name like "new/file" then
 * lacks its parent folder too; content goes with a plain name only, since no parent is made here.
 */
const target = (content?: string | Uint8Array, name = "file"): FileMutation.Target => {
  const canonical = join(realpathSync(mkdtempSync(join(tmpdir(), "mutation-"))), name)
  if (content !== undefined) writeFileSync(canonical, content)
  return { canonical, resource: name }
}
const bytes = (text: string) => new TextEncoder().encode(text)

it.effect("writes one after the other, and says what was there", () =>
  Effect.gen(function* () {
    const file = target(undefined, "new/file")
    const write = (content: string) => use.write({ target: file, content })
    // Both start at once, and the lock on the path makes the second look at the file only after
    // the first has written it. Without that, both could find nothing and report `existed: false`.
    const results = yield* Effect.all([write("one"), write("two")], { concurrency: "unbounded" })
    const result = { operation: "write", target: file.canonical, resource: "new/file" }
    expect(results).toEqual([
      { ...result, existed: false },
      { ...result, existed: true },
    ])
    expect(readFileSync(file.canonical, "utf8")).toBe("two")
  }).pipe(provide),
)

// In the first case both leading marks are stripped, and because that changed the text, one is put
// back. In the third the new text has no mark, but the old file's first three bytes are one, so it
// is kept.
it.effect.each([
  { before: undefined, text: "\uFEFF\uFEFFnew", after: "\uFEFFnew" },
  { before: undefined, text: "new", after: "new" },
  { before: "\uFEFFold", text: "new", after: "\uFEFFnew" },
  { before: "old", text: "new", after: "new" },
])("keeps a byte-order mark: $before, $text", ({ before, text, after }) =>
  Effect.gen(function* () {
    const file = target(before)
    const { existed } = yield* use.writeTextPreservingBom({
      target: file,
      content: text,
      expected: before === undefined ? before : bytes(before),
    })
    expect(existed).toBe(before !== undefined)
    expect(readFileSync(file.canonical)).toEqual(Buffer.from(after))
  }).pipe(provide),
)

it.effect("creates a file only where there is none", () =>
  Effect.gen(function* () {
    // Two folders are missing here, so the first attempt fails with NotFound, and `create` makes
    // them and writes again.
    const file = target(undefined, "new/folder/file")
    expect(yield* use.create({ target: file, content: "first" })).toMatchObject({ existed: false })
    const error = yield* Effect.flip(use.create({ target: file, content: "second" }))
    expect(error).toMatchObject({ _tag: "FileMutation.TargetExistsError", path: file.canonical })
    expect(readFileSync(file.canonical, "utf8")).toBe("first")
  }).pipe(provide),
)

it.effect("writes over the expected content only", () =>
  Effect.gen(function* () {
    const file = target("content")
    const write = (expected: string, to = file) =>
      use.writeIfUnchanged({ target: to, expected: bytes(expected), content: "new" })
    // A prefix of the real content: a comparison that stopped at the shorter length would let it
    // pass.
    expect(yield* Effect.flip(write("conten"))).toMatchObject({ _tag: "FileMutation.StaleContentError" })
    expect(readFileSync(file.canonical, "utf8")).toBe("content")
    expect(yield* write("content")).toMatchObject({ existed: true })
    expect(readFileSync(file.canonical, "utf8")).toBe("new")
    // A missing file isn't stale content. This operation reads without `unlessMissing`, so the
    // NotFound of the file system comes through as it is.
    expect(yield* Effect.flip(write("", target()))).toMatchObject({ reason: { _tag: "NotFound" } })
  }).pipe(provide),
)

it.effect("removes a file, and has nothing against a missing one", () =>
  Effect.gen(function* () {
    const file = target("content")
    expect(yield* use.remove({ target: file })).toMatchObject({ operation: "remove", existed: true })
    expect(existsSync(file.canonical)).toBe(false)
    // The NotFound of the second removal becomes `false` instead of a failure.
    expect(yield* use.remove({ target: file })).toMatchObject({ operation: "remove", existed: false })
  }).pipe(provide),
)

it.effect("a write that fails half-way leaves things as they were", () =>
  Effect.gen(function* () {
    const fs = yield* Effect.provide(FSUtil.Service, LayerNode.compile(FSUtil.node))
    const full = PlatformError.systemError({ _tag: "Unknown", module: "FileSystem", method: "writeFile" })
    /** A disk with room for three bytes. */
    const write = (path: string, content: string | Uint8Array) =>
      Effect.suspend(() => {
        // The beginning is written before the failure, so "longer" leaves "lon" on the disk and
        // there is damage to undo. The old content has just three bytes, so it still fits if it is
        // written back through this same function.
        writeFileSync(path, content.slice(0, 3))
        return content.length > 3 ? Effect.fail(full) : Effect.void
      })
    // Both functions are replaced because `create` writes with `writeFile` and the other
    // operations with `writeWithDirs`. The rest stays real, so reading and removing work as usual.
    const files = yield* Effect.provideService(FileMutation.make, FSUtil.Service, {
      ...fs,
      writeFile: write,
      writeWithDirs: write,
    })
    const [old, fresh] = [target("old"), target()]
    const input = { content: "longer", expected: bytes("old") }
    for (const name of ["write", "writeTextPreservingBom", "writeIfUnchanged"] as const) {
      // The caller must get the error of the write itself, the same object, and not one from
      // restoring the file.
      expect(yield* Effect.flip(files[name]({ target: old, ...input }) as Effect.Effect<unknown, unknown>)).toBe(full)
      expect(readFileSync(old.canonical, "utf8")).toBe("old")
    }
    // Nothing was there before, so undoing means that the partial file is gone, not that it is
    // left empty.
    for (const name of ["write", "create"] as const) {
      yield* Effect.flip(files[name]({ target: fresh, ...input }) as Effect.Effect<unknown, unknown>)
      expect(existsSync(fresh.canonical)).toBe(false)
    }
  }),
)

it.effect("waits for whoever else in the process is changing the file", () =>
  Effect.gen(function* () {
    const file = target("old")
    const write = use.writeIfUnchanged({ target: file, expected: bytes("other"), content: "new" })
    // This block holds the file's lock until it returns. The fiber is handed out and joined only
    // afterwards: joining it in here would never end, as its write waits for the same lock.
    const waiting = yield* Effect.gen(function* () {
      const fiber = yield* Effect.forkChild(write, { startImmediately: true })
      // Long enough for a write that took no lock to find the old content.
      for (let turn = 0; turn < 10; turn++) yield* Effect.promise(() => readFile(file.canonical))
      // The write expects "other", so it succeeds only if it reads the file after this line. Had
      // it looked earlier, it would have found "old" and failed with a StaleContentError.
      writeFileSync(file.canonical, "other")
      return fiber
    }).pipe(withFileLock(file.canonical))
    yield* Fiber.join(waiting)
    expect(readFileSync(file.canonical, "utf8")).toBe("new")
  }).pipe(provide),
)
