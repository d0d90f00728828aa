// What the connection dialog asks for: looking through a host's folders and adding one as a project. Each can be
// cancelled by its id, and answers a failure as a record.
import type { SshBrowseResult, SshConnectResult, SshHostKeyUntrusted } from "../../../bridge/records/ssh.ts"
import { unavailable } from "../../util/unavailable.ts"
import {
  type Connection,
  connectedClient,
  type SshAccess,
  UntrustedHostKeyError,
  withConnection,
} from "../connection/connection.ts"
import { sshConnectionErrorMessage } from "../connection/errors.ts"
import { exec } from "../connection/exec.ts"
import { shellQuote } from "../connection/quote.ts"
import { isSafeEntryName, openSftp, unlessRefused } from "../connection/sftp.ts"
import type { SignIns } from "../connection/sign-ins.ts"
import type { ReportProgress } from "../contract.ts"
import { publicWorkspace, stableWorkspaceID, workspaceRecord } from "./record.ts"
import type { SshConnectionRequest } from "./request.ts"
import type { WorkspaceStore } from "./store.ts"

/**
 * A refused or missing folder is answered as a record here. Other errors, such as a listing that
 * grows too large, reach `operation`, which turns them into a message.
 */
async function listDirectories(connection: Connection, path: string): Promise<SshBrowseResult> {
  const sftp = await openSftp(connection)
  // `lstat` doesn't follow links, so a path that is itself a symbolic link to a folder is answered
  // as not found.
  if (!(await unlessRefused(sftp.lstat(path)))?.isDirectory()) return unavailable("Удалённая папка не найдена")
  // Caught here, or its "Permission denied" would read as a refused sign-in.
  const entries = await unlessRefused(sftp.readdir(path))
  if (!entries) return unavailable("Удалённая папка не найдена или недоступна")
  const directories = entries
    .filter(({ filename, attrs }) => isSafeEntryName(filename) && attrs.isDirectory())
    .map(({ filename }) => filename)
  return { status: "ready", path, directories: directories.sort(new Intl.Collator().compare) }
}

export function createWizard(store: WorkspaceStore, signIns: SignIns) {
  // Keyed by controller and not by id: requests without an id, or sharing one, still have an entry
  // each, and `cancelAll` reaches them too.
  const operations = new Map<AbortController, string | undefined>()

  // `changed` is set when a project on the same host and port, whatever its user or folder, was
  // stored with another fingerprint. A host that no project uses is merely unknown, so the field
  // is absent.
  async function untrusted({ host, port }: SshAccess, fingerprint: string): Promise<SshHostKeyUntrusted> {
    const known = (await store.all()).filter((it) => it.host.toLowerCase() === host.toLowerCase() && it.port === port)
    const changed = known.some((record) => record.fingerprint !== fingerprint)
    return { status: "host-key-untrusted", fingerprint, ...(changed && { changed }) }
  }

  // The entry exists before `work` starts and goes when it settles, so a cancel finds just what is
  // still running.
  async function operation<Result>(request: SshConnectionRequest, work: (signal: AbortSignal) => Promise<Result>) {
    const controller = new AbortController()
    operations.set(controller, request.operationID)
    try {
      // The `await` matters: without it a rejection would skip the catch below, and the entry
      // would be deleted while the work still ran.
      return await work(controller.signal)
    } catch (error) {
      // An unknown key is a question for the user and not a failure, so it is picked out before
      // the general message is made.
      if (error instanceof UntrustedHostKeyError) return await untrusted(request.access, error.fingerprint)
      return unavailable(sshConnectionErrorMessage(error))
    } finally {
      operations.delete(controller)
    }
  }

  return {
    connect: (request: SshConnectionRequest, report?: ReportProgress): Promise<SshConnectResult> =>
      operation(request, async (signal) => {
        const { access, path: remotePath } = request
        const stored = await store.find(stableWorkspaceID(access, remotePath))
        // A fingerprint the user has just trusted wins over the one stored under the same id. With
        // neither it is empty, as on the first connection to a host.
        const record = workspaceRecord(access, remotePath, access.fingerprint ?? stored?.fingerprint ?? "")
        const checkDirectory = (connection: Connection) => {
          report?.({ stage: "checking-directory", remotePath })
          const path = shellQuote(remotePath)
          // `cd` also proves that the user may enter the folder, which `test -d` alone would not.
          // Both see the quoted path, so spaces and shell characters in it stay literal.
          return exec(connection, `cd ${path} && test -d ${path}`, { signal })
        }
        report?.({ stage: "connecting", remotePath })
        const { exitCode } = await withConnection(connectedClient(record, signal), checkDirectory)
        if (exitCode !== 0) return unavailable("Удалённая папка не найдена или недоступна")
        // Nothing is stored until the sign-in and the folder check have succeeded, so a failed
        // attempt leaves the earlier record as it was. `allow` follows the save and is skipped if
        // that throws.
        await store.put(record)
        signIns.allow(record)
        return { status: "ready", workspace: publicWorkspace(record) } as const
      }),

    browse: (request: SshConnectionRequest): Promise<SshBrowseResult> =>
      operation(request, (signal) =>
        withConnection(connectedClient(request.access, signal), (connection) =>
          listDirectories(connection, request.path),
        ),
      ),

    cancel(operationID: string) {
      // Aborting doesn't remove the entry; the `finally` of `operation` does that once the work
      // has stopped.
      for (const [controller, id] of operations) if (id === operationID) controller.abort()
    },

    cancelAll() {
      for (const controller of operations.keys()) controller.abort()
    },
  }
}
