// One long-lived SFTP session for each workspace, on a connection of its own, so that a click in the file tree pays for
// no handshake. A session that has ended is forgotten, and the next use opens another.
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { findLayout, type RemoteLayout } from "../connection/layout.ts"
import { openSftp, type Sftp } from "../connection/sftp.ts"
import type { SignIns } from "../connection/sign-ins.ts"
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

interface Entry {
  readonly session: Promise<SftpSession>
  readonly ending: AbortController
}

export function createSftpSessions(store: WorkspaceStore, signIns: SignIns, installation: () => Promise<string>) {
  const entries = new Map<string, Entry>()
  const fileTurns = createKeyedQueue()

  async function startSftp(id: string, ending: AbortController): Promise<SftpSession> {
    const record = await store.require(id)
    const connection = await signIns.connect(record, ending.signal)
    if (ending.signal.aborted) connection.end()
    ending.signal.addEventListener("abort", connection.end)
    const sftp = await openSftp(connection)
    sftp.closed.addEventListener("abort", () => ending.abort())
    const commandTurns = createKeyedQueue()
    let layout: RemoteLayout | undefined
    return {
      sftp,
      layout: async () => (layout ??= await findLayout(connection, id, await installation())),
      // One at a time: a host allows only a few channels on a connection.
      overwrite: (realPath, bytes) => commandTurns(id, () => overwrite(connection, realPath, bytes)),
      exclusive: (realPath, task) => fileTurns(`${record.fingerprint}${realPath}`, task),
    }
  }

  function enter(id: string): Entry {
    const ending = new AbortController()
    ending.signal.addEventListener("abort", () => entries.delete(id))
    const entry = { session: startSftp(id, ending), ending }
    entry.session.catch(() => ending.abort())
    entries.set(id, entry)
    return entry
  }

  return {
    open: (id: string) => (entries.get(id) ?? enter(id)).session,
    end: (id: string) => entries.get(id)?.ending.abort(),
    endAll() {
      for (const { ending } of entries.values()) ending.abort()
    },
  }
}
