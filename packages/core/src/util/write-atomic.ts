// How this system writes files of its own: whole, or not at all. A reader never sees half a file, and a crash leaves
// the old one.
import { randomUUID } from "node:crypto"
import { open, rename, rm, stat } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { unlessMissing } from "./missing.ts"
import { realTarget } from "./real-path.ts"

export interface WriteOptions {
  /** The file's mode from the moment it exists. Without it, an existing file keeps the mode it has. */
  readonly mode?: number | undefined
}

/** Replaces a file by a complete new one. A symbolic link stays; the file that it names is replaced. */
export const writeAtomic = async (path: string, content: string | Uint8Array, options: WriteOptions = {}) => {
  const target = await realTarget(path)
  const known = await unlessMissing(stat(target))
  const mode = options.mode ?? (known && known.mode & 0o777)
  const temporary = join(dirname(target), `.${basename(target)}.${randomUUID()}.tmp`)
  try {
    const file = await open(temporary, "wx", mode ?? 0o666)
    try {
      // The mode given to `open` loses what the process's mask takes away.
      if (mode !== undefined) await file.chmod(mode)
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
