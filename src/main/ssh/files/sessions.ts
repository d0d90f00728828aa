// One long-lived SFTP session for each workspace, on a connection of its own, so that a click in the file tree pays for
// no handshake. Text that start-up files print into its beginning ends the connection too.
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import type { Connection } from "../connection/connection.ts"
import { findLayout, type RemoteLayout } from "../connection/layout.ts"
import { openSftp, type Sftp } from "../connection/sftp.ts"
import { createKept } from "../kept.ts"
import type { WorkspaceStore } from "../workspaces/store.ts"
import { overwrite } from "./overwrite.ts"

export interface SftpSession {
  readonly sftp: Sftp
  layout(): Promise<RemoteLayout>
  /** Whole or not at all. False when the host refuses. */
  overwrite(realPath: string, bytes: Buffer): Promise<boolean>
  /** Runs a task while no other has that real path of this host, from whichever workspace. */
  exclusive<Result>(realPath: string, task: () => Promise<Result>): Promise<Result>
}

export type OpenSession = () => Promise<SftpSession>

interface Needs {
  readonly store: WorkspaceStore
  readonly installation: () => Promise<string>
  /** Ends with the controller's signal, and aborts it when it has ended by itself. */
  connect(id: string, ending: AbortController): Promise<Connection>
  /** The connection for the workspace's commands. */
  commands(id: string): Promise<Connection>
}

export function createSftpSessions({ store, installation, connect, commands }: Needs) {
  const fileTurns = createKeyedQueue()

  return createKept(async (id, ending): Promise<SftpSession> => {
    const { fingerprint } = await store.require(id)
    const sftp = await openSftp(await connect(id, ending))
    sftp.closed.addEventListener("abort", () => ending.abort())
    let layout: RemoteLayout | undefined
    return {
      sftp,
      layout: async () => (layout ??= await findLayout(await commands(id), id, await installation())),
      overwrite: async (realPath, bytes) => overwrite(await commands(id), realPath, bytes),
      exclusive: (realPath, task) => fileTurns(`${fingerprint}${realPath}`, task),
    }
  })
}
