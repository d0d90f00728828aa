/*
 * Runs the lookup and the installation of ripgrep for real, against a server on this machine, the
 * settings that name a source and a search path of its own for each test. The tests share one
 * folder for installed programs, so what one leaves there would be found by the next. Each call of
 * `ask` stands for a new process: answers are remembered within a call and not between two.
 */
import { execFileSync } from "node:child_process"
import { createHash } from "node:crypto"
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect, type Exit, Logger } from "effect"
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { compile } from "../effect/layer-node.ts"
import { Path } from "../global.ts"
import { which } from "../util/which.ts"
import * as RipgrepBinary from "./binary.ts"

const { archive, folder, executable } = RipgrepBinary.release(`${process.arch}-${process.platform}`)

beforeEach(() => {
  // Only what unpacking needs is on the search path.
  const programs = mkdtempSync(join(tmpdir(), "programs-"))
  // The real search path is still in force here, so the links must be made before it is replaced.
  // A ripgrep of the user's own would be found first, and no test would come to the download.
  for (const name of ["tar", "gzip"]) symlinkSync(which(name)!, join(programs, name))
  vi.stubEnv("PATH", programs)
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.doUnmock("@vscode/ripgrep")
  rmSync(join(Path.bin, executable), { force: true })
})

/** Runs `use` while a server on this machine offers the content as a release. */
const serve = async (content: Uint8Array, use: (requests: Array<string | undefined>) => Promise<void>) => {
  const requests: Array<string | undefined> = []
  const server = createServer((request, response) => {
    requests.push(request.url)
    response.end(content)
  })
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  // The slash at the end is there to be cut off: the request must come out as "/releases/" and the
  // archive's name, without a double slash.
  vi.stubEnv("ZODEZIDEZ_RIPGREP_URL", `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases/`)
  try {
    await use(requests)
  } finally {
    server.close()
  }
}

/** Asks one process's service several times in turn. */
const ask = (...between: Array<() => void>) =>
  Effect.gen(function* () {
    const binary = yield* RipgrepBinary.Service
    const results: Array<Exit.Exit<string, RipgrepBinary.Failure>> = [yield* Effect.exit(binary.filepath)]
    for (const change of between) {
      change()
      results.push(yield* Effect.exit(binary.filepath))
    }
    // Failures and defects both become text, so a test can look for a part of the message or
    // compare two outcomes.
    return results.map((result) => (result._tag === "Success" ? result.value : String(result.cause)))
  }).pipe(Effect.provide([compile(RipgrepBinary.node), Logger.layer([])]), Effect.runPromise)

it("downloads a release once, checks it and installs it whole", async () => {
  const root = mkdtempSync(join(tmpdir(), "release-"))
  mkdirSync(join(root, folder))
  writeFileSync(join(root, folder, executable), "#!/bin/sh\necho ripgrep\n")
  // Packed with its folder, since the installation looks for the executable at that place below
  // where it unpacks.
  execFileSync("tar", ["-czf", archive, folder], { cwd: root })
  const content = readFileSync(join(root, archive))
  await serve(content, async (requests) => {
    vi.stubEnv("ZODEZIDEZ_RIPGREP_SHA256", createHash("sha256").update(content).digest("hex"))
    const installed = join(Path.bin, executable)
    expect(await ask(() => {})).toEqual([installed, installed])
    expect(requests).toEqual([`/releases/${archive}`])
    expect(execFileSync("/bin/sh", [installed], { encoding: "utf8" })).toBe("ripgrep\n")
    // The archive and the temporary folder were in this folder too, and went when the
    // installation's scope closed.
    expect(readdirSync(Path.bin)).toEqual([executable])
    // A later process finds it without the network.
    expect(await ask()).toEqual([installed])
    expect(requests).toHaveLength(1)
  })
})

it("refuses a download with another digest, and doesn't try again", async () => {
  await serve(Buffer.from("something else"), async (requests) => {
    vi.stubEnv("ZODEZIDEZ_RIPGREP_SHA256", "0".repeat(64))
    const [first, second] = await ask(() => {})
    expect(first).toContain("instead of 000")
    // A wrong digest is a defect, and that outcome is kept like a success, so the second call
    // repeats it without a request.
    expect(second).toBe(first)
    expect(requests).toHaveLength(1)
    expect(readdirSync(Path.bin)).toEqual([])
  })
})

it("takes the one that came with the packages when there is no other", async () => {
  const [found] = await ask()
  expect(execFileSync(found!, ["--version"], { encoding: "utf8" })).toMatch(/^ripgrep/)
})

it("says what is missing without a source and the package, and looks again on the next call", async () => {
  // Takes effect at the next import, which works because the package is loaded during the call and
  // not at the top of the module.
  vi.doMock("@vscode/ripgrep", () => {
    throw new Error("No binary for this machine")
  })
  const installed = join(Path.bin, executable)
  // Not finding anything isn't remembered, so the second call searches again. An empty file will
  // do, as it is looked up but not run.
  const [first, second] = await ask(() => writeFileSync(installed, "", { mode: 0o755 }))
  expect(first).toContain("ripgrep (rg) was not found")
  expect(second).toBe(installed)
})

it("knows no release for some platforms", () => {
  expect(() => RipgrepBinary.release("ia32-linux")).toThrow("unsupported platform for ripgrep: ia32-linux")
})
