/*
 * Checks the file-system service against a small tree in a temporary directory, built once when
 * the module loads. The tests share that tree and one layer, and some of them write to it. What
 * they create goes into folders of its own, `new` and `made`, because other tests compare the
 * exact contents of `a`.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { layer } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as FSUtil from "./fs-util.ts"

/**
 * Resolved first, since the temporary directory may itself be reached through a link, as on macOS,
 * and paths are compared as text below.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), "fs-")))
mkdirSync(join(root, "a", "b"), { recursive: true })
for (const file of ["a/x.md", "a/.y.md", "a/b/x.md", "a/b/z.txt"]) writeFileSync(join(root, file), file)
// The target is relative to the link's own folder, so `a/link` leads to `a/b`.
symlinkSync("b", join(root, "a", "link"))
const at = (...path: Array<string>) => join(root, ...path)

layer(LayerNode.compile(FSUtil.node))((it) => {
  it.effect("writes into missing directories, with a mode", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      // Neither `new` nor `deep` exists, so the first attempt to write fails and the directories
      // are made before the second.
      yield* fs.writeWithDirs(at("new", "deep", "file"), "text", 0o600)
      expect(readFileSync(at("new", "deep", "file"), "utf8")).toBe("text")
      // The mask removes the bits for the file's type and leaves the permissions.
      expect(statSync(at("new", "deep", "file")).mode & 0o777).toBe(0o600)
      // A file in the way is not a missing directory.
      expect((yield* Effect.flip(fs.writeWithDirs(at("a", "x.md", "y"), "text")))._tag).toBe("PlatformError")
    }),
  )

  it.effect("safe reads answer for missing files; others report them", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      expect(yield* fs.readFileStringSafe(at("none"))).toBeUndefined()
      // A directory is neither missing nor forbidden, so reading it as text remains an error.
      expect(yield* Effect.flip(fs.readFileStringSafe(at("a")))).toBeDefined()
      expect([yield* fs.isDir(at("a")), yield* fs.isFile(at("a")), yield* fs.isFile(at("none"))]).toEqual([
        true,
        false,
        false,
      ])
      // The file holds its own path, `a/x.md`, as text. Reading it succeeds and parsing fails,
      // which gives the service's own error with the method's name in it.
      expect((yield* Effect.flip(fs.readJson(at("a", "x.md")))).message).toMatch(
        /^Filesystem operation failed: readJson: /,
      )
    }),
  )

  it.effect("ensureDir accepts a directory and refuses a file", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      yield* fs.ensureDir(at("a"))
      yield* fs.ensureDir(at("made", "now"))
      expect(existsSync(at("made", "now"))).toBe(true)
      expect(yield* Effect.flip(fs.ensureDir(at("a", "x.md")))).toBeDefined()
    }),
  )

  it.effect("searches upwards, nearest first, down to the stop directory", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      expect(yield* fs.findUp("x.md", at("a", "b"), root)).toEqual([at("a", "b", "x.md"), at("a", "x.md")])
      // With start and stop the same, that one folder is still searched, and the results follow
      // the order of `targets`, not the alphabet.
      expect(yield* fs.up({ targets: ["z.txt", "x.md"], start: at("a", "b"), stop: at("a", "b") })).toEqual([
        at("a", "b", "z.txt"),
        at("a", "b", "x.md"),
      ])
      // Both sides are sorted, so the order of matches within a folder does not matter. `.y.md`
      // shows that names with a leading dot match as well.
      expect((yield* fs.globUp("*.md", at("a", "b"), root)).toSorted()).toEqual(
        [at("a", "b", "x.md"), at("a", ".y.md"), at("a", "x.md")].toSorted(),
      )
    }),
  )

  it.effect("lists a link to a directory as a link", () =>
    Effect.gen(function* () {
      const entries = yield* FSUtil.use.readDirectoryEntries(at("a"))
      expect(Object.fromEntries(entries.map(({ name, type }) => [name, type]))).toEqual({
        "x.md": "file",
        ".y.md": "file",
        b: "directory",
        link: "symlink",
      })
    }),
  )
})
