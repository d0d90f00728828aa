// Keeps a remote server's global skills equal to those of this machine, where the library is. The user's other computers
// have copies of their own there.
import { posix } from "node:path"
import type { Connection } from "../connection/connection.ts"
import { exec } from "../connection/exec.ts"
import type { RemoteLayout } from "../connection/layout.ts"
import { shellQuote } from "../connection/quote.ts"
import { listFiles, treeOf } from "./local-tree.ts"
import { uploadFolder } from "./upload.ts"

/** Says, inside the copy, what it is a copy of. */
const STAMP = ".mirrored"

export async function mirrorSkills(connection: Connection, layout: RemoteLayout, source: string, signal?: AbortSignal) {
  const target = shellQuote(layout.skills)
  // Earlier versions had one copy for all computers, in the configuration.
  const shared = shellQuote(posix.join(layout.config, "skill"))
  const [{ files, digest }, stamp] = await Promise.all([
    listFiles(source).then(treeOf),
    exec(connection, `test ! -e ${shared}/${STAMP} || rm -rf ${shared}; cat ${target}/${STAMP}`, { signal }),
  ])
  if (stamp.stdout.toString() === digest) return
  const putInPlace = (aside: string) =>
    `printf %s ${digest} > ${aside}/${STAMP} && rm -rf ${target} && mv ${aside} ${target}`
  await uploadFolder(connection, { files, parent: posix.dirname(layout.skills), putInPlace, signal })
}
