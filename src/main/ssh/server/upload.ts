// Copies files to a host in a way that nobody ever sees half of them: into a folder aside, which is then put in place.
import { randomUUID } from "node:crypto"
import { posix } from "node:path"
import { fewAtATime } from "../../util/few-at-a-time.ts"
import { type Connection, waitFor } from "../connection/connection.ts"
import { exec, execOrFail } from "../connection/exec.ts"
import { shellQuote } from "../connection/quote.ts"
import { isRefusal, openSftp } from "../connection/sftp.ts"
import type { LocalFile } from "./local-tree.ts"

const ASIDE = ".upload-"
const FILES_AT_ONCE = 16
const FAILURE = "Не удалось скопировать файлы на SSH-сервер"

export interface Upload {
  readonly files: readonly LocalFile[]
  /** Where the folder aside is made. */
  readonly parent: string
  /** The command that puts it in place, given its quoted path. */
  putInPlace(aside: string): string
  readonly signal?: AbortSignal | undefined
}

async function copy(connection: Connection, files: readonly LocalFile[], folder: string, signal?: AbortSignal) {
  const sftp = await openSftp(connection)
  const upload = ({ source, path, isExecutable }: LocalFile) =>
    sftp.upload(source, posix.join(folder, path), isExecutable ? 0o700 : 0o600)
  try {
    await waitFor(signal ?? sftp.closed, fewAtATime(files, upload, FILES_AT_ONCE))
  } catch (error) {
    // The folder is new and the user's own, and SFTP has no word for a full disk.
    throw isRefusal(error) ? new Error(`${FAILURE}. Проверьте свободное место на его диске.`, { cause: error }) : error
  } finally {
    sftp.end()
  }
}

export async function uploadFolder(connection: Connection, { files, parent, putInPlace, signal }: Upload) {
  const folder = posix.join(parent, `${ASIDE}${randomUUID()}`)
  const aside = shellQuote(folder)
  const folders = new Set(files.map(({ path }) => `./${posix.dirname(path)}\0`))
  // What a lost connection has left behind is swept a day later.
  const prepare = `
umask 077
mkdir -p ${aside} && cd ${aside} || exit 1
find .. -maxdepth 1 -name '${ASIDE}*' -mtime +0 -exec rm -rf {} + 2>/dev/null
xargs -0 mkdir -p .`
  try {
    await execOrFail(connection, FAILURE, prepare, { input: [...folders].join(""), signal })
    if (files.length > 0) await copy(connection, files, folder, signal)
    await execOrFail(connection, FAILURE, putInPlace(aside), { signal })
  } catch (error) {
    // The first failure is the one to tell.
    await exec(connection, `rm -rf ${aside}`, { timeoutMs: 5000 }).catch(() => {})
    throw error
  }
}
