// Whether the listed SSH projects are connected, and the way to connect one again.
import { SvelteSet } from "svelte/reactivity"
import type { SshWorkspaceStatus } from "../../../bridge/records/ssh.ts"
import { KEY_SEPARATOR, type WorkspaceRequest, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"

export interface RemoteStatus {
  connected: boolean
  reconnecting: boolean
  reconnect(): void
}

const isConnected = (status: Promise<SshWorkspaceStatus>) =>
  status.then(
    ({ connected }) => connected,
    () => false,
  )

/** Create it while a component starts. */
export class SshStatuses {
  #connections = $state.raw(new Map<string, boolean>())
  readonly #reconnecting = new SvelteSet<string>()
  readonly #loads = new Latest()

  constructor(projects: () => readonly WorkspaceRequest[]) {
    // As one text, the ids wake the effect only when they differ, not with every reload of the list.
    const ids = $derived(
      projects()
        .flatMap(({ workspace }) => (workspace.kind === "ssh" ? [workspace.workspaceID] : []))
        .join(KEY_SEPARATOR),
    )
    $effect(() => void this.#load(ids ? ids.split(KEY_SEPARATOR) : []))
  }

  /** Absent for a local project, and until the host has answered. */
  of(workspace: WorkspaceTarget): RemoteStatus | undefined {
    if (workspace.kind !== "ssh") return undefined
    const id = workspace.workspaceID
    const connected = this.#connections.get(id)
    if (connected === undefined) return undefined
    return { connected, reconnecting: this.#reconnecting.has(id), reconnect: () => void this.#reconnect(id) }
  }

  async #load(ids: string[]) {
    const isCurrent = this.#loads.begin()
    const ask = async (id: string) => [id, await isConnected(desktopApi.getSshWorkspaceStatus(id))] as const
    const connections = await Promise.all(ids.map(ask))
    if (isCurrent()) this.#connections = new Map(connections)
  }

  async #reconnect(id: string) {
    if (this.#reconnecting.has(id)) return
    this.#reconnecting.add(id)
    const connected = await isConnected(desktopApi.reconnectSshWorkspace(id))
    this.#connections = new Map(this.#connections).set(id, connected)
    this.#reconnecting.delete(id)
    if (!connected) toasts.error("Не удалось восстановить SSH-подключение")
  }
}
