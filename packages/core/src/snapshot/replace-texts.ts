// Replaces texts of the user's files, all of them or none, each only while it is the expected one.
import { isUtf8 } from "node:buffer"
import { chmod, mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { unlessMissing } from "../util/missing.ts"
import * as ReplaceFiles from "../util/replace-files.ts"

/** A file at its real path. Where a text is missing, so is the file. */
export interface Replacement {
  readonly file: string
  readonly mode?: number | undefined
  readonly from?: string | undefined
  readonly to?: string | undefined
}

/** What a file holds; nothing in it where there is none, and undefined for what is no text file. */
export const read = async (file: string) => {
  const info = await unlessMissing(stat(file))
  if (!info) return {}
  const bytes = info.isFile() && (await readFile(file))
  return bytes && isUtf8(bytes) ? { text: bytes.toString(), mode: info.mode & 0o777 } : undefined
}

/** Answers the files on which it failed; then nothing has changed. */
export const replace = async (root: string, replacements: ReadonlyArray<Replacement>) => {
  const versions = await mkdtemp(join(tmpdir(), "revert-"))
  const files = ReplaceFiles.begin(root)
  const change = async ({ file, mode, from, to }: Replacement, index: number) => {
    const found = await read(file)
    if (!found || found.text !== from || from === to) return
    if (to === undefined) return files.remove(Buffer.from(file))
    const version = join(versions, `${index}`)
    await writeFile(version, to)
    await chmod(version, mode ?? 0o644)
    await files.put(Buffer.from(version), Buffer.from(file))
  }
  try {
    const results = await Promise.allSettled(replacements.map(change))
    const failed = replacements.filter((_, index) => results[index]?.status === "rejected")
    await (failed.length > 0 ? files.undo() : files.finish())
    return failed.map(({ file }) => file)
  } finally {
    await rm(versions, { recursive: true, force: true })
  }
}
