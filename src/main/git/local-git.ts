// Git on this machine.
import { readdir, readFile, realpath, stat } from "node:fs/promises"
import { join } from "node:path"
import { complaint } from "@zodezidez/core/git/invocation"
import { contains } from "@zodezidez/core/util/path"
import { createLongWork } from "../util/long-work.ts"
import { UNREADABLE_VERSION } from "./preview.ts"
import { createProjectGit } from "./project-git.ts"
import { type GitMachine, MAX_GIT_PREVIEW_SIZE } from "./repository.ts"
import { runLocalGit } from "./runner.ts"

const isFolder = (path: string) =>
  stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  )

const longWork = createLongWork()

/** Ends the hooks and transfers that are under way. */
export const stopLocalGit = longWork.stop

export const localMachine: GitMachine = {
  /** A start that fails becomes a failed command, as under a shell. The system gives one error for both reasons. */
  async run(directory, args, options) {
    try {
      if (!options?.isLong) return await runLocalGit(directory, args, options)
      return await longWork.run((signal) => runLocalGit(directory, args, { ...options, signal }))
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code !== "ENOENT" && code !== "ENOTDIR") throw error
      const reason = (await isFolder(directory)) ? "Git не установлен" : `cannot change to '${directory}'`
      return { exitCode: 127, stdout: Buffer.alloc(0), stderr: Buffer.from(reason) }
    }
  },

  async readWorkingFile(root, path) {
    try {
      const file = await realpath(join(root, path))
      const entry = await stat(file)
      if (!entry.isFile() || !contains(await realpath(root), file)) return undefined
      return entry.size > MAX_GIT_PREVIEW_SIZE ? "too-large" : await readFile(file)
    } catch {
      // The user is told that the version cannot be read, whatever the reason.
      return undefined
    }
  },

  async holdsNoFile(root, path) {
    // What can't be read may hold one.
    const entries = await readdir(join(root, path), { recursive: true, withFileTypes: true }).catch(() => undefined)
    return entries?.every((entry) => entry.isDirectory()) ?? false
  },

  tooLargeMessage: UNREADABLE_VERSION,

  failureMessage(action, result) {
    const reason = result.isCutOff ? "вывод Git превышает 10 МБ" : complaint(result, "")
    return reason ? `${action}: ${reason}` : action
  },
}

export const localGit = (directory: string) => createProjectGit(localMachine, directory)
