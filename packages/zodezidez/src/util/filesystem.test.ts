import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Readable } from "node:stream"
import { expect, it } from "vitest"
import * as Filesystem from "./filesystem.ts"

const folder = () => mkdtempSync(join(tmpdir(), "filesystem-"))

it("writes into directories that don't exist yet and reads back what it wrote", async () => {
  const root = folder()
  const file = join(root, "a/b/file.json")
  await Filesystem.writeJson(file, { key: "ä" }, 0o600)
  expect(readFileSync(file, "utf8")).toBe('{\n  "key": "ä"\n}')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(await Filesystem.readJson(file)).toEqual({ key: "ä" })
  expect((await Filesystem.readArrayBuffer(file)).byteLength).toBe(await Filesystem.size(file))

  const script = join(root, "c/script")
  await Filesystem.writeStream(script, Readable.from([Buffer.from("one "), Buffer.from("two")]), 0o755)
  expect(readFileSync(script, "utf8")).toBe("one two")
  expect(statSync(script).mode & 0o777).toBe(0o755)
})

it("tells a missing file from one that can't be looked at", async () => {
  const root = folder()
  writeFileSync(join(root, "file"), "")
  expect(Filesystem.stat(join(root, "none"))).toBeUndefined()
  expect(await Filesystem.statAsync(join(root, "none"))).toBeUndefined()
  expect(await Filesystem.size(join(root, "none"))).toBe(0)
  expect(await Filesystem.isDir(join(root, "file", "below"))).toBe(false)
  await expect(Filesystem.statAsync(join(root, "file", "below"))).rejects.toThrow("ENOTDIR")
})

it("searches upwards to the stop directory, nearest or root first", async () => {
  const root = folder()
  const inner = join(root, "one/two")
  mkdirSync(inner, { recursive: true })
  for (const path of ["a", "one/a", "one/.b", "one/two/b"]) writeFileSync(join(root, path), "")
  const at = (...paths: Array<string>) => paths.map((path) => join(root, path))

  expect(await Filesystem.findUp("a", inner, root)).toEqual(at("one/a", "a"))
  expect(await Filesystem.findUp(["a", "b"], inner, root, { rootFirst: true })).toEqual(at("a", "one/a", "one/two/b"))
  expect(await Filesystem.findUp("a", inner, inner)).toEqual([])
  expect(await Array.fromAsync(Filesystem.up({ targets: ["b", "a"], start: inner, stop: root }))).toEqual(
    at("one/two/b", "one/a", "a"),
  )
  expect(await Filesystem.globUp("*b", inner, root)).toEqual(at("one/two/b", "one/.b"))
})

it.each([
  ["file:///etc/with%20blank", "/etc/with blank"],
  ["/etc/hosts", "/etc/hosts"],
  ["../c", "/a/c"],
])("resolves %s against the root", (file, path) => {
  expect(Filesystem.resolveFilePath("/a/b", file)).toBe(path)
})
