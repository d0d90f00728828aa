// Archives and a release server for tests of the catalogue. Nothing here leaves the machine.
import { execFileSync } from "node:child_process"
import { rmSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { crc32 } from "node:zlib"
import type { InstanceContext } from "../../effect/instance-context.ts"
import type { Site } from "../../lsp/server/entry.ts"
import { type Files, folder } from "../folder.ts"

/**
 * `flags` replaces single defaults; those it doesn't name stay false.
 */
export const site = (directory = folder(), flags: Partial<Site["flags"]> = {}): Site => ({
  root: directory,
  context: { directory, worktree: "/" } as InstanceContext,
  flags: { disableLspDownload: false, experimentalLspTy: false, ...flags },
})

/**
 * Gzipped and held in memory, so the folder can go at once. Entries are named relative to it.
 */
export const tar = (files: Files) => {
  const root = folder(files)
  const archive = execFileSync("tar", ["-czf", "-", "-C", root, "."])
  rmSync(root, { recursive: true })
  return archive
}

/** A ZIP archive of uncompressed files. */
export const zip = (files: Files) => {
  const locals: Array<Buffer> = []
  const entries: Array<Buffer> = []
  let offset = 0
  for (const [name, text] of Object.entries(files)) {
    const content = Buffer.from(text)
    // The 26 bytes that a file's local header and its directory entry have in common, from the
    // required version to the length of the extra field. What isn't written stays zero, which for
    // the method means stored, so both sizes are equal.
    const common = Buffer.alloc(26)
    common.writeUInt16LE(10, 0)
    common.writeUInt32LE(crc32(content), 10)
    common.writeUInt32LE(content.length, 14)
    common.writeUInt32LE(content.length, 18)
    // Counts characters, while the header wants bytes, so names must be ASCII.
    common.writeUInt16LE(name.length, 22)
    const local = Buffer.concat([Buffer.from("PK\u0003\u0004"), common, Buffer.from(name), content])
    const tail = Buffer.alloc(14)
    // Where the file's local header starts in the archive. With one earlier file `a` of 3 bytes,
    // that is 30 + 1 + 3 = 34.
    tail.writeUInt32LE(offset, 10)
    entries.push(Buffer.concat([Buffer.from("PK\u0001\u0002\u0000\u0000"), common, tail, Buffer.from(name)]))
    locals.push(local)
    offset += local.length
  }
  const directory = Buffer.concat(entries)
  // The end record without its signature: the number of entries twice, then the size of the
  // directory and its start. `offset` has by now passed all the files, which is where the
  // directory begins.
  const end = Buffer.alloc(18)
  end.writeUInt16LE(entries.length, 4)
  end.writeUInt16LE(entries.length, 6)
  end.writeUInt32LE(directory.length, 8)
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...locals, directory, Buffer.from("PK\u0005\u0006"), end])
}

/** Stands in for every download service; what it has can be changed while it runs. */
export const startReleaseServer = async () => {
  // By path, with any query included. Buffers are sent as they are, other values as JSON, and an
  // unknown path gets a 404 with an empty object.
  const answers = new Map<string, Buffer | object>()
  const requests: Array<string> = []
  const server = createServer((request, response) => {
    const path = request.url ?? ""
    requests.push(path)
    const answer = answers.get(path)
    response.writeHead(answer ? 200 : 404).end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer ?? {}))
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // All five point to the same server, so only the path tells the services apart.
  for (const service of ["GITHUB", "GITHUB_API", "ECLIPSE", "JETBRAINS", "HASHICORP"]) {
    process.env[`ZODEZIDEZ_LSP_${service}_URL`] = url
  }
  return {
    url,
    answers,
    requests,
    /** Publishes the latest release of a repository. */
    release: (repository: string, record: object, assets: Readonly<Record<string, Buffer>>, digest?: string) => {
      // Every asset gets the same `digest`; without one, JSON leaves the field out.
      const list = Object.keys(assets).map((name) => ({ name, browser_download_url: `${url}/${name}`, digest }))
      answers.set(`/repos/${repository}/releases/latest`, { ...record, assets: list })
      for (const [name, content] of Object.entries(assets)) answers.set(`/${name}`, content)
    },
    close: () => new Promise((closed) => server.close(closed)),
  }
}
