// The few things that editing the agent's configuration asks of a file system, so that the same code serves a project
// on this machine and one on an SSH host.
import { isUtf8 } from "node:buffer"
import { mkdir, readFile, rm } from "node:fs/promises"
import path from "node:path"
import { withPathLock } from "@zodezidez/core/util/keyed-queue"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { realTarget } from "@zodezidez/core/util/real-path"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { canonicalGlobalConfigDirectory } from "../util/config-directory.ts"
import { otherEncoding, unwritableFile } from "../util/file-fault.ts"

/** All paths are absolute paths of the machine that holds the files. */
export interface FileSteps {
  /** That machine's rules for paths. */
  readonly path: typeof path.posix
  /** Where the user's own configuration lies there. */
  globalConfigDirectory(): Promise<string>
  /** UTF-8 text, or nothing for a missing file. Every other failure is passed on. */
  read(file: string): Promise<string | undefined>
  /**
   * Whole or not at all, with the folders above it. The file keeps its mode, and a link remains a link. When it can't be
   * written, or holds another encoding than UTF-8, the failure names it to the user.
   */
  replace(file: string, text: string): Promise<void>
  /** A missing file is no failure. */
  remove(file: string): Promise<void>
  /** With links resolved, also for a file that does not exist yet. */
  realPath(file: string): Promise<string>
  /** Runs a read, change and write while no other such task has the same file. */
  exclusive<Result>(file: string, task: () => Promise<Result>): Promise<Result>
}

/** What `read` gives of another encoding has lost its letters, and would take their place. */
export function requireUtf8(file: string, stored: Uint8Array | undefined) {
  if (stored && !isUtf8(stored)) throw new Error(otherEncoding(file))
}

export const localFileSteps: FileSteps = {
  path,
  globalConfigDirectory: async () => canonicalGlobalConfigDirectory(),
  read: (file) => unlessMissing(readFile(file, "utf8")),
  async replace(file, text) {
    requireUtf8(file, await unlessMissing(readFile(file)))
    try {
      await mkdir(path.dirname(file), { recursive: true })
      await writeAtomic(file, text)
    } catch (cause) {
      throw new Error(unwritableFile(file), { cause })
    }
  },
  remove: (file) => rm(file, { force: true }),
  realPath: (file) => realTarget(file),
  exclusive: withPathLock,
}

/** Whether a file lies in a folder once the links of both are resolved. */
export async function liesInside(files: FileSteps, folder: string, file: string): Promise<boolean> {
  const [realFolder, realFile] = await Promise.all([files.realPath(folder), files.realPath(file)])
  const way = files.path.relative(realFolder, realFile)
  return !files.path.isAbsolute(way) && way.split(files.path.sep)[0] !== ".."
}
