// The steps by which the agent's configuration is edited, over SFTP. Nothing connects before a step is taken.
import { randomUUID } from "node:crypto"
import { posix } from "node:path"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { type FileSteps, requireUtf8 } from "../../config-files/file-steps.ts"
import { unwritableFile } from "../../util/file-fault.ts"
import { isDone, isRefusal, type Sftp, unlessAbsent, unlessRefused } from "../connection/sftp.ts"
import type { OpenSession } from "./sessions.ts"

const MAX_LINKS = 40

async function realTarget(sftp: Sftp, path: string, links = 0): Promise<string> {
  const real = await unlessAbsent(sftp.realpath(path))
  if (real) return real
  if (links > MAX_LINKS || path === "/") throw new Error(`Не удалось определить путь: ${path}`)
  const folder = await realTarget(sftp, posix.dirname(path), links)
  const entry = posix.join(folder, posix.basename(path))
  const target = await unlessRefused(sftp.readlink(entry))
  return target ? realTarget(sftp, posix.resolve(folder, target), links + 1) : entry
}

async function makeFolders(sftp: Sftp, folder: string): Promise<void> {
  if (await unlessAbsent(sftp.lstat(folder))) return
  await makeFolders(sftp, posix.dirname(folder))
  // Another task may have made the folder meanwhile. If not, the write into it fails.
  await isDone(sftp.mkdir(folder))
}

async function replace(sftp: Sftp, file: string, text: string) {
  const target = await realTarget(sftp, file)
  const old = await unlessAbsent(sftp.lstat(target))
  if (old) requireUtf8(file, await sftp.readFile(target))
  else await makeFolders(sftp, posix.dirname(target))
  const mode = old && old.mode & 0o7777
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    await sftp.create(temporary, Buffer.from(text), mode)
    // The host's umask has narrowed the file's mode.
    if (mode !== undefined) await sftp.chmod(temporary, mode)
    await sftp.renameOver(temporary, target)
  } catch (error) {
    await isDone(sftp.unlink(temporary))
    throw isRefusal(error) ? new Error(unwritableFile(file), { cause: error }) : error
  }
}

export function remoteFileSteps(open: OpenSession): FileSteps {
  const lookups = createKeyedQueue()
  const realPath = async (file: string) => realTarget((await open()).sftp, file)
  return {
    path: posix,
    globalConfigDirectory: async () => (await (await open()).layout()).config,
    read: async (file) => (await unlessAbsent((await open()).sftp.readFile(file)))?.toString(),
    replace: async (file, text) => replace((await open()).sftp, file, text),
    remove: async (file) => unlessAbsent((await open()).sftp.unlink(file)),
    realPath,
    // The look-ups take turns too, or a later call whose look-up is quicker would write first.
    exclusive: async (file, task) => (await open()).exclusive(await lookups(file, () => realPath(file)), task),
  }
}
