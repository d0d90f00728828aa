// The table of SSH projects, kept as one secret. Without a key store it lasts until the app quits.
import { rename } from "node:fs/promises"
import { join } from "node:path"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { unlessMissing } from "@zodezidez/core/util/missing"
import type { ShellSecrets } from "../../shell/contract.ts"
import { jsonOrNothing } from "../../util/json.ts"
import { isStoredWorkspace, type SshWorkspaceRecord } from "./record.ts"

export const STORE_FILE = "ssh-workspaces.json"

type Table = Map<string, SshWorkspaceRecord>

export type WorkspaceStore = ReturnType<typeof createWorkspaceStore>

export function createWorkspaceStore(secrets: ShellSecrets, userData: string) {
  const file = join(userData, STORE_FILE)
  const inTurn = createKeyedQueue()
  let table: Promise<Table> | undefined
  let isUnreadable = false

  async function load(): Promise<Table> {
    // The app works without its SSH projects; the file is kept for the user at the next save.
    const stored = await secrets.read(file).then(
      (text) => jsonOrNothing(text ?? "[]"),
      () => undefined,
    )
    isUnreadable = !Array.isArray(stored)
    const records = Array.isArray(stored) ? stored.filter(isStoredWorkspace) : []
    return new Map(records.map((record) => [record.id, record]))
  }

  const loaded = () => (table ??= load())

  /** The table changes only when the change has been saved. */
  const change = (edit: (table: Table) => void) =>
    inTurn(file, async () => {
      const next = new Map(await loaded())
      edit(next)
      if (isUnreadable) await unlessMissing(rename(file, `${file}.unreadable-${Date.now()}`))
      isUnreadable = false
      await secrets.write(file, JSON.stringify([...next.values()]))
      table = Promise.resolve(next)
    })

  const find = async (id: string) => (await loaded()).get(id)

  return {
    all: async () => [...(await loaded()).values()],
    find,
    async require(id: string) {
      const record = await find(id)
      if (!record) throw new Error("SSH-проект не найден")
      return record
    },
    /** A known id keeps its place. */
    put: (record: SshWorkspaceRecord) => change((next) => next.set(record.id, record)),
    delete: (id: string) => change((next) => next.delete(id)),
  }
}
