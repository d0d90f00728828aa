// Finds the ripgrep executable: the user's own, else the one that this server installed earlier, else a download when
// the settings name a source for it, else the one that came with the packages.
import { join } from "node:path"
import { Context, Effect, Exit, Layer, type PlatformError, Schema, Semaphore } from "effect"
import { HttpClient, type HttpClientError } from "effect/http"
import { ChildProcess } from "effect/process"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as Platform from "../effect/app-node-platform.ts"
import * as FSUtil from "../fs-util.ts"
import { Path } from "../global.ts"
import * as AppProcess from "../process.ts"
import { expandArchive } from "../util/archive.ts"
import * as Hash from "../util/hash.ts"
import { which } from "../util/which.ts"

const version = "15.1.0"

interface Release {
  readonly target: string
  readonly type: "tar.gz" | "zip"
}

/** By processor and platform, as the runtime names them. */
const releases: Readonly<Record<string, Release>> = {
  "arm64-darwin": { target: "aarch64-apple-darwin", type: "tar.gz" },
  "arm64-linux": { target: "aarch64-unknown-linux-gnu", type: "tar.gz" },
  "x64-darwin": { target: "x86_64-apple-darwin", type: "tar.gz" },
  "x64-linux": { target: "x86_64-unknown-linux-musl", type: "tar.gz" },
  "arm64-win32": { target: "aarch64-pc-windows-msvc", type: "zip" },
  "ia32-win32": { target: "i686-pc-windows-msvc", type: "zip" },
  "x64-win32": { target: "x86_64-pc-windows-msvc", type: "zip" },
}

/** The names of a platform's archive, of the folder inside it and of the executable in that folder. */
export const release = (key: string) => {
  const row = releases[key]
  if (!row) throw new Error(`unsupported platform for ripgrep: ${key}`)
  const folder = `ripgrep-${version}-${row.target}`
  return { archive: `${folder}.${row.type}`, folder, executable: key.endsWith("-win32") ? "rg.exe" : "rg" }
}

// Several times the size of any release.
const maximumBytes = 100_000_000

/** Where releases are downloaded from, and the SHA-256 digest of the archive for this machine. */
const source = () => {
  const { ZODEZIDEZ_RIPGREP_URL: address, ZODEZIDEZ_RIPGREP_SHA256: digest } = process.env
  return address && digest ? { address: address.replace(/\/$/, ""), digest: digest.toLowerCase() } : undefined
}

/** Loaded only when needed: the package throws at load where its binary is missing, and a bundled server may lack it. */
const packaged = Effect.promise(() =>
  import("@vscode/ripgrep").then(
    ({ rgPath }) => rgPath,
    () => undefined,
  ),
)

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("RipgrepBinary.NotFoundError", {
  message: Schema.String,
}) {}

export type Failure =
  NotFoundError | PlatformError.PlatformError | HttpClientError.HttpClientError | AppProcess.AppProcessError

export interface Interface {
  readonly filepath: Effect.Effect<string, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/RipgrepBinary") {}

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const http = HttpClient.filterStatusOk(yield* HttpClient.HttpClient)
  const process = yield* AppProcess.Service

  const download = Effect.fnUntraced(function* (url: string, digest: string) {
    yield* Effect.logInfo("downloading ripgrep").pipe(Effect.annotateLogs({ url }))
    const response = yield* http.get(url)
    const { buffer } = yield* AppProcess.collectStream(response.stream, maximumBytes)
    if (buffer.length === 0) return yield* Effect.die(new Error(`failed to download ripgrep from ${url}`))
    const actual = Hash.sha256(buffer)
    if (actual !== digest) {
      return yield* Effect.die(new Error(`ripgrep from ${url} has the digest ${actual} instead of ${digest}`))
    }
    return buffer
  })

  const install = Effect.fnUntraced(function* (
    { archive, folder, executable }: ReturnType<typeof release>,
    { address, digest }: NonNullable<ReturnType<typeof source>>,
  ) {
    const content = yield* download(`${address}/${archive}`, digest)
    yield* fs.ensureDir(Path.bin)
    const temporary = yield* fs.makeTempDirectoryScoped({ directory: Path.bin, prefix: "ripgrep-" })
    const file = join(temporary, archive)
    yield* fs.writeFile(file, content)
    const [program, ...args] = archive.endsWith(".zip")
      ? expandArchive(file, temporary)
      : ["tar", "-xzf", file, "-C", temporary]
    const { exitCode, stdout, stderr } = yield* process.run(ChildProcess.make(program, args, { stdin: "ignore" }))
    if (exitCode !== 0) {
      const detail = stderr.toString().trim() || stdout.toString().trim()
      return yield* Effect.die(new Error(detail || `ripgrep extraction failed with code ${exitCode}`))
    }
    const unpacked = join(temporary, folder, executable)
    if (!(yield* fs.isFile(unpacked))) {
      return yield* Effect.die(new Error(`ripgrep archive did not contain executable: ${unpacked}`))
    }
    // Renamed when it is complete, so that a crash never leaves half a program behind.
    yield* fs.chmod(unpacked, 0o755)
    const installed = join(Path.bin, executable)
    yield* fs.rename(unpacked, installed)
    return installed
  }, Effect.scoped)

  const lock = Semaphore.makeUnsafe(1)
  let outcome: Exit.Exit<string, Failure> | undefined
  const keep = (exit: Exit.Exit<string, Failure>) =>
    Effect.sync(() => {
      if (!Exit.hasInterrupts(exit)) outcome = exit
    })

  const find = Effect.gen(function* () {
    if (outcome) return yield* outcome
    const found = which(globalThis.process.platform === "win32" ? "rg.exe" : "rg")
    if (found) {
      outcome = Exit.succeed(found)
      return found
    }
    const from = source()
    if (!from) {
      const path = yield* packaged
      if (path && (yield* fs.isFile(path))) {
        outcome = Exit.succeed(path)
        return path
      }
      const message = "ripgrep (rg) was not found. Install it so that it is on the search path (PATH), then try again."
      return yield* new NotFoundError({ message })
    }
    const names = yield* Effect.sync(() => release(`${globalThis.process.arch}-${globalThis.process.platform}`))
    return yield* Effect.onExit(install(names, from), keep)
  })

  return Service.of({ filepath: lock.withPermit(find) })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Platform.httpClient, AppProcess.node],
})
