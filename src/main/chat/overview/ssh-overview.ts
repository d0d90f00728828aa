// Keeps one overview for each SSH project, so that the sidebar never waits for a remote server. Every look refreshes
// it in the background; a failed load is tried again with a growing delay.
import type { ChatOverview } from "../../../bridge/records/chat.ts"
import { reconnectDelay } from "../relay/waits.ts"
import { type RemoteOverview, type SshProject, sshWorkspaceOverview } from "./chat-overview.ts"

export interface SshOverviewNeeds {
  /** Empty while nobody is signed in; nothing is loaded then. */
  getToken(): Promise<string>
  /** The overview of the project's server; nothing when no server can be had. */
  load(project: SshProject, token: string): Promise<RemoteOverview | undefined>
  changed(project: SshProject): void
  failed(project: SshProject, cause: unknown): void
}

/** A load or a retry belongs to its entry, and has no effect once the entry is cleared. */
interface Entry {
  overview?: ChatOverview
  /** A load runs or a retry waits. */
  isLoading: boolean
  failures: number
  retry?: NodeJS.Timeout
}

export class SshOverviewHydrator {
  readonly #entries = new Map<string, Entry>()
  readonly #needs: SshOverviewNeeds

  constructor(needs: SshOverviewNeeds) {
    this.#needs = needs
  }

  /** Answers at once with what is known. */
  overview(project: SshProject): ChatOverview {
    const entry = this.#entries.get(project.workspaceID) ?? { isLoading: false, failures: 0 }
    this.#entries.set(project.workspaceID, entry)
    if (!entry.isLoading) void this.#hydrate(project, entry)
    return entry.overview ?? sshWorkspaceOverview(project, undefined, true)
  }

  clear(workspaceID: string) {
    clearTimeout(this.#entries.get(workspaceID)?.retry)
    this.#entries.delete(workspaceID)
  }

  /** At sign-out and quit, or a retry would start a remote server again. */
  clearAll() {
    for (const workspaceID of this.#entries.keys()) this.clear(workspaceID)
  }

  async #hydrate(project: SshProject, entry: Entry) {
    const isCurrent = () => this.#entries.get(project.workspaceID) === entry
    entry.isLoading = true
    try {
      const token = await this.#needs.getToken()
      if (!isCurrent()) return
      if (!token) return this.clear(project.workspaceID)
      const remote = await this.#needs.load(project, token)
      if (!remote) throw new Error("SSH-проект недоступен")
      if (!isCurrent()) return
      const overview = sshWorkspaceOverview(project, remote)
      const hasChanged = JSON.stringify(overview) !== JSON.stringify(entry.overview)
      Object.assign(entry, { overview, isLoading: false, failures: 0 })
      if (hasChanged) this.#needs.changed(project)
    } catch (cause) {
      if (!isCurrent()) return
      this.#needs.failed(project, cause)
      entry.retry = setTimeout(() => this.#hydrate(project, entry), reconnectDelay(++entry.failures))
    }
  }
}
