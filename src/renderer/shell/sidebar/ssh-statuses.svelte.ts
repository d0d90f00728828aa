// Whether the listed SSH projects are connected, and the way to connect one again.
import { SvelteMap, SvelteSet } from "svelte/reactivity"
import type { SshWorkspaceStatus } from "../../../bridge/records/ssh.ts"
import type { WorkspaceRequest, WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"

export interface RemoteStatus {
  connected: boolean
  reconnecting: boolean
  reconnect(): void
}

/** Create it while a component starts. */
export class SshStatuses {
  readonly #connections = new SvelteMap<string, boolean>()
  readonly #reconnecting = new SvelteSet<string>()
  /** The request of each project that will say how it is connected. */
  readonly #requests = new Map<string, Promise<SshWorkspaceStatus>>()

  /** Asks anew with every reload of the list: a connection may have been lost or come back meanwhile. */
  constructor(projects: () => readonly WorkspaceRequest[]) {
    $effect(() => {
      for (const { workspace } of projects()) {
        if (workspace.kind === "ssh" && !this.#requests.has(workspace.workspaceID)) {
          void this.#follow(workspace.workspaceID, desktopApi.getSshWorkspaceStatus)
        }
      }
    })
  }

  /** Absent for a local project, and until the host has answered. */
  of(workspace: WorkspaceTarget): RemoteStatus | undefined {
    if (workspace.kind !== "ssh") return undefined
    const id = workspace.workspaceID
    const connected = this.#connections.get(id)
    if (connected === undefined) return undefined
    return { connected, reconnecting: this.#reconnecting.has(id), reconnect: () => void this.#reconnect(id) }
  }

  /** An answer no longer counts when the user has asked for a connection since. */
  async #follow(id: string, ask: (id: string) => Promise<SshWorkspaceStatus>) {
    const request = ask(id)
    this.#requests.set(id, request)
    const connected = await request.then(
      (status) => status.connected,
      () => false,
    )
    if (this.#requests.get(id) === request) {
      this.#requests.delete(id)
      this.#connections.set(id, connected)
    }
    return connected
  }

  async #reconnect(id: string) {
    if (this.#reconnecting.has(id)) return
    this.#reconnecting.add(id)
    const connected = await this.#follow(id, desktopApi.reconnectSshWorkspace)
    this.#reconnecting.delete(id)
    if (!connected) toasts.error("Не удалось восстановить SSH-подключение")
  }
}
