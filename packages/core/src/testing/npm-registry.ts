// A small npm registry on loopback for tests. It makes every npm command and library of the process use it.
import { createHash } from "node:crypto"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { gzipSync } from "node:zlib"

/**
 * Each package given to the server becomes a gzipped tar and a JSON document of its versions, both
 * kept in one map by request path, from which every request is answered. The server listens before
 * that map is filled, because the tarball links in the documents need the port that the system
 * chose. The address goes into an environment variable of the whole process, so one registry at a
 * time can be in use.
 */
export interface Package {
  readonly name: string
  readonly version: string
  /** Further members of `package.json`. */
  readonly manifest?: Readonly<Record<string, unknown>>
  readonly files?: Readonly<Record<string, string>>
}

const block = 512
/**
 * Pads to one less than the field and ends it with NUL: `octal(0o644, 8)` is "0000644" and the
 * NUL.
 */
const octal = (value: number, length: number) => `${value.toString(8).padStart(length - 1, "0")}\0`

const tarEntry = (name: string, content: Buffer) => {
  const header = Buffer.alloc(block)
  header.write(name, 0)
  header.write(octal(0o644, 8) + octal(0, 8) + octal(0, 8) + octal(content.length, 12) + octal(0, 12), 100)
  // The checksum counts its own field as eight spaces, so they must stand there before the bytes
  // are summed.
  header.write("        0", 148)
  header.write("ustar\x0000", 257)
  header.write(
    octal(
      header.reduce((sum, byte) => sum + byte, 0),
      7,
    ),
    148,
  )
  // Fills the last block with zeros: 700 bytes get 324 more, 512 or none get nothing.
  return Buffer.concat([header, content, Buffer.alloc(-content.length & (block - 1))])
}

const tarball = ({ files = {} }: Package, manifest: unknown) => {
  const entries = Object.entries({ "package.json": JSON.stringify(manifest), ...files })
  const archive = entries.map(([name, content]) => tarEntry(`package/${name}`, Buffer.from(content)))
  return gzipSync(Buffer.concat([...archive, Buffer.alloc(2 * block)]))
}

/** Serves the packages until it is closed, and keeps what was asked of it. An answer waits for `before`. */
export const start = async (packages: ReadonlyArray<Package>, before?: (path: string) => Promise<void> | undefined) => {
  const requests: Array<string> = []
  const answers = new Map<string, string | Buffer>()
  const server = createServer(async (request, response) => {
    // A scoped name may arrive with its slash encoded; the map's keys are plain.
    const path = decodeURIComponent(request.url ?? "")
    requests.push(path)
    await before?.(path)
    const answer = answers.get(path)
    response.writeHead(answer === undefined ? 404 : 200).end(answer ?? "{}")
  })
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  for (const [name, versions = []] of Map.groupBy(packages, (each) => each.name)) {
    const entries = versions.map((each) => {
      const manifest = { name, version: each.version, ...each.manifest }
      const archive = tarball(each, manifest)
      const path = `/${name}/-/${each.version}.tgz`
      answers.set(path, archive)
      const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`
      return [each.version, { ...manifest, dist: { tarball: url + path, integrity } }] as const
    })
    // The last one given, not the highest version.
    const latest = entries.at(-1)![0]
    answers.set(`/${name}`, JSON.stringify({ name, "dist-tags": { latest }, versions: Object.fromEntries(entries) }))
  }

  process.env.NPM_CONFIG_REGISTRY = url
  return {
    url,
    requests,
    close: () => {
      delete process.env.NPM_CONFIG_REGISTRY
      // Without this, closing would wait for connections that clients keep open.
      server.closeAllConnections()
      return new Promise((closed) => server.close(closed))
    },
  }
}
