// The files of a folder on this machine that is copied to hosts, and a digest of them all.
import { createHash } from "node:crypto"
import { readdir, readFile } from "node:fs/promises"
import { join } from "node:path"
import { realPathOf, statOf } from "../../project-files/disk.ts"

const DIGEST_LENGTH = 16

export interface LocalFile {
  readonly source: string
  /** Its place in the copy, with "/" between the segments. */
  readonly path: string
  readonly isExecutable: boolean
}

export interface LocalTree {
  readonly files: readonly LocalFile[]
  readonly digest: string
}

/** Follows links, but none that leads nowhere or to a folder above itself. A missing folder has no files. */
export async function listFiles(source: string, path = "", above: readonly string[] = []): Promise<LocalFile[]> {
  const stats = await statOf(source)
  if (stats?.isFile()) return [{ source, path, isExecutable: (stats.mode & 0o100) !== 0 }]
  const real = stats?.isDirectory() && (await realPathOf(source))
  if (!real || above.includes(real)) return []
  const names = (await readdir(source)).filter((name) => name !== ".git").sort()
  const inner = names.map((name) => listFiles(join(source, name), path ? `${path}/${name}` : name, [...above, real]))
  return (await Promise.all(inner)).flat()
}

/** The files with those of `base`, whose contents are not read again. */
export async function treeOf(files: readonly LocalFile[], base?: LocalTree): Promise<LocalTree> {
  const hash = createHash("sha256").update(base?.digest ?? "")
  for (const { source, path, isExecutable } of files) {
    const bytes = await readFile(source)
    hash.update(`${path}\0${isExecutable}\0${bytes.length}\0`).update(bytes)
  }
  return { files: [...(base?.files ?? []), ...files], digest: hash.digest("hex").slice(0, DIGEST_LENGTH) }
}
