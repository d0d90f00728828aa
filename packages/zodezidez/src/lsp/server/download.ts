// Fetches releases from the network. A transfer may take as long as it needs while data keeps coming.
import { createHash } from "node:crypto"
import { mkdir } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Schema } from "effect"
import { extractZip } from "../../util/archive.ts"
import * as Filesystem from "../../util/filesystem.ts"
import * as Process from "../../util/process.ts"
import type { Asset } from "./assets.ts"

type Body = AsyncIterable<Uint8Array>

const idleLimit = 30_000

/** Reads what an address answers; nothing when the server refuses the request. */
const receive = async <A>(url: string, read: (body: Body) => Promise<A>): Promise<A | undefined> => {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new Error(`No data from ${url}`)), idleLimit)
  const watched = async function* (body: Body) {
    for await (const part of body) {
      timer.refresh()
      yield part
    }
  }
  try {
    const { ok, body } = await fetch(url, { signal: controller.signal })
    return ok && body ? await read(watched(body)) : undefined
  } finally {
    clearTimeout(timer)
    // Lets go of a body that nobody has read.
    controller.abort()
  }
}

export const fetchRecord = <A>(url: string, schema: Schema.ConstraintDecoder<A>) =>
  receive(url, async (body) => {
    const text = Buffer.concat(await Array.fromAsync(body)).toString()
    return Schema.decodeUnknownSync(schema)(JSON.parse(text))
  })

const save = async (body: Body, path: string, digest: string | undefined) => {
  const [algorithm = "", expected] = digest?.split(":") ?? []
  if (!expected) return Filesystem.writeStream(path, body)
  const hash = createHash(algorithm)
  const hashed = async function* () {
    for await (const part of body) {
      hash.update(part)
      yield part
    }
  }
  await Filesystem.writeStream(path, hashed())
  if (hash.digest("hex") !== expected) throw new Error(`${basename(path)} does not match its digest`)
}

const unpack = async (archive: string, directory: string, tarOptions: ReadonlyArray<string>) => {
  if (archive.endsWith(".zip")) return extractZip(archive, directory)
  // Relative, because some versions of tar take a drive letter for the name of another machine.
  const command = ["tar", archive.endsWith(".xz") ? "-xf" : "-xzf", join("..", basename(archive)), ...tarOptions]
  await Process.run(command, { cwd: directory })
}

/** Downloads an archive and unpacks it into a new folder. False when the archive is not to be had. */
export const fetchArchive = async (
  { name, url, digest }: Asset,
  folder: string,
  tarOptions: ReadonlyArray<string> = [],
) => {
  const archive = join(dirname(folder), basename(name))
  const received = await receive(url, async (body) => {
    await save(body, archive, digest)
    return true
  })
  if (!received) return false
  await mkdir(folder)
  await unpack(archive, folder, tarOptions)
  return true
}
