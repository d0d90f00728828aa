/*
 * Runs the store against real temporary folders, with small builders that copy one source file.
 * The helper opens a new store for each call, so what one call knows of an earlier one comes from
 * disk: the record, the build folders and the claim files. The tests change or remove files
 * between calls, then read the answered folder to see which build they got.
 */
import { execFileSync } from "node:child_process"
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join, relative } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { expect, it, vi } from "vitest"
import { openStore } from "./store.ts"

/** A target whose build is a copy of its one source file. */
const setUp = () => {
  const output = mkdtempSync(join(tmpdir(), "build-"))
  const source = join(output, "source")
  writeFileSync(source, "one")
  const builder = vi.fn(async (folder: string) => {
    writeFileSync(join(folder, "file"), readFileSync(source))
    return [source]
  })
  const ensure = (options?: { anyBuild: boolean }) => openStore(output, "app").ensure(builder, options)
  return { output, source, builder, ensure, copy: join(output, "app") }
}

const content = (folder: string) => readFileSync(join(folder, "file"), "utf8")

it("builds once for callers that come together, and again only after a change", async () => {
  const { source, builder, ensure, copy } = setUp()
  // All three find no record at first; the lock lets one build, and the others find its build when
  // they look again under the lock.
  const [first, ...others] = await Promise.all([ensure(), ensure(), ensure()])
  expect([...others, await ensure()]).toEqual([first, first, first])
  expect(builder).toHaveBeenCalledTimes(1)

  writeFileSync(source, "second")
  expect(await ensure({ anyBuild: true })).toBe(first)
  // The replaced folder still holds "one", because this process claimed it and the sweep spares
  // builds whose claimant lives.
  expect([await ensure(), copy, first].map(content)).toEqual(["second", "second", "one"])

  // The record counts only while the copy exists, so removing the copy forces a build although the
  // source is unchanged.
  rmSync(copy, { recursive: true })
  await ensure()
  expect(content(copy)).toBe("second")
})

it("builds a copy of a checkout from the copy's own sources", async () => {
  const checkout = mkdtempSync(join(tmpdir(), "checkout-"))
  const copy = `${checkout}-copy`
  const ensure = (folder: string) =>
    openStore(join(folder, "dist"), "app", folder).ensure(async (build) => {
      cpSync(join(folder, "source"), join(build, "file"))
      return [join(folder, "source")]
    })
  writeFileSync(join(checkout, "source"), "one")
  // Node's copies keep no fractions of a millisecond.
  utimesSync(join(checkout, "source"), 1, 1)
  const built = await ensure(checkout)
  cpSync(checkout, copy, { recursive: true, preserveTimestamps: true })
  // Equal relative paths mean the same build id: the copied record was accepted and nothing was
  // built anew.
  expect(relative(copy, await ensure(copy))).toBe(relative(checkout, built))
  writeFileSync(join(copy, "source"), "second")
  expect([await ensure(copy), await ensure(checkout)].map(content)).toEqual(["second", "one"])
})

it("never takes a failed build for a fresh one", async () => {
  const { source, builder, ensure, copy } = setUp()
  await ensure()
  writeFileSync(source, "second")
  // Fails after writing half a file. The copy and the record are replaced only after the builder
  // succeeds, so both still belong to the first build.
  builder.mockImplementationOnce(async (folder) => {
    writeFileSync(join(folder, "file"), "half")
    throw new Error("broken")
  })
  await expect(ensure()).rejects.toThrow("broken")
  expect(content(copy)).toBe("one")
  expect(content(await ensure())).toBe("second")
})

it("builds again when a source changed while it was being built from", async () => {
  const { source, builder, ensure } = setUp()
  const build = builder.getMockImplementation()!
  builder.mockImplementationOnce(async (folder) => {
    const inputs = await build(folder)
    // Longer than a tick of the file system's clock.
    await sleep(30)
    // The build already holds "one" when the source changes, so its stamps must not hold for the
    // second call.
    writeFileSync(source, "two")
    return inputs
  })
  expect([await ensure(), await ensure()].map(content)).toEqual(["one", "two"])
})

it("removes an old build once the process that used it has ended", async () => {
  const { output, ensure } = setUp()
  // The child claims the build under its own process id, and has ended by the time `execFileSync`
  // returns.
  const script = `const { openStore } = await import(${JSON.stringify(import.meta.resolve("./store.ts"))})
    const store = openStore(process.argv[1], "app")
    process.stdout.write(await store.ensure(async () => [process.argv[1] + "/source"]))`
  const old = execFileSync(process.execPath, ["--input-type=module", "-e", script, output], { encoding: "utf8" })
  expect(existsSync(old)).toBe(true)
  // Sweeping happens only at the end of a build, so the source must change first.
  writeFileSync(join(output, "source"), "second")
  await ensure()
  expect(existsSync(old)).toBe(false)
})
