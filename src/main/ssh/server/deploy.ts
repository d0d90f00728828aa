// Puts the server's bundle on a host, once for each build: its folder is named by a digest of all its files.
import { machine, type } from "node:os"
import { join, posix } from "node:path"
import { findRipgrepFolder } from "../../server/environment.ts"
import type { Connection } from "../connection/connection.ts"
import type { RemoteLayout } from "../connection/layout.ts"
import { shellQuote } from "../connection/quote.ts"
import { type LocalTree, listFiles, treeOf } from "./local-tree.ts"
import { uploadFolder } from "./upload.ts"

/** In the deployed folder; it comes on the server's PATH after the user's own programs. */
export const PROGRAM_FOLDER = "bin"

export interface Bundles {
  readonly portable: LocalTree
  /** For a host of this machine's kind. */
  readonly withRipgrep: LocalTree
}

export async function readBundles(serverFolder: string): Promise<Bundles> {
  const [portable, ripgrepFolder] = await Promise.all([listFiles(serverFolder).then(treeOf), findRipgrepFolder()])
  const ripgrep = ripgrepFolder ? await listFiles(join(ripgrepFolder, "rg"), `${PROGRAM_FOLDER}/rg`) : []
  return { portable, withRipgrep: await treeOf(ripgrep, portable) }
}

export interface DeployTarget {
  readonly layout: RemoteLayout
  /** What `uname -sm` prints there. */
  readonly system: string
  /** The digests of the builds that are there. */
  readonly builds: readonly string[]
}

/** Answers the deployed folder. */
export async function deployBundle(connection: Connection, host: DeployTarget, bundles: Bundles, signal: AbortSignal) {
  const { files, digest } = host.system === `${type()} ${machine()}` ? bundles.withRipgrep : bundles.portable
  const folder = posix.join(host.layout.builds, digest)
  if (host.builds.includes(digest)) return folder
  const target = shellQuote(folder)
  // Another workspace's start may have been quicker, with the same files.
  const putInPlace = (aside: string) => `if test -d ${target}; then rm -rf ${aside}; else mv ${aside} ${target}; fi`
  await uploadFolder(connection, { files, parent: host.layout.builds, putInPlace, signal })
  return folder
}
