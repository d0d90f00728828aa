// The SSH projects stored on this device, and whether each can be reached.
import { SvelteSet } from "svelte/reactivity"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import type { SshWorkspace } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { settingsErrorText } from "../requests/error-text.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"

export interface RemoteProject {
  workspace: SshWorkspaceView
  connected: boolean
}

/**
 * Statuses are asked for in parallel and the rows keep the order of the stored list. One status
 * that fails rejects the whole read, so `load` then shows an error and leaves `projects` as they
 * were.
 */
async function readProjects(): Promise<RemoteProject[]> {
  const withStatus = async (workspace: SshWorkspaceView) => {
    const { connected } = await desktopApi.getSshWorkspaceStatus(workspace.workspaceID)
    return { workspace, connected }
  }
  return Promise.all((await desktopApi.listSshWorkspaces()).map(withStatus))
}

export class RemoteProjects {
  projects = $state.raw<RemoteProject[]>([])
  /** Its removal waits for the user's answer. */
  doomed = $state.raw<SshWorkspaceView>()
  removing = $state(false)
  /** Workspace ids. */
  readonly checking = new SvelteSet<string>()
  /** Its error is the section's only one: a check and a removal write there too. */
  readonly loading = new SectionRequest({ quiet: true })

  load = () =>
    this.loading.run(readProjects, "Не удалось загрузить SSH-проекты", (projects) => (this.projects = projects))

  async check({ workspaceID, host }: SshWorkspaceView) {
    // A second check of the same project is ignored while the first one runs; checks of different
    // projects may overlap.
    if (this.checking.has(workspaceID)) return
    this.checking.add(workspaceID)
    const unreachable = `Не удалось подключиться к ${host}`
    try {
      const { connected } = await desktopApi.reconnectSshWorkspace(workspaceID)
      // The list is read after the wait, so overlapping checks keep each other's results and a
      // project removed meanwhile does not come back. A new array is needed because `$state.raw`
      // does not notice changes inside the old one.
      this.projects = this.projects.map((project) =>
        project.workspace.workspaceID === workspaceID ? { ...project, connected } : project,
      )
      // An answer of "not connected" is no exception, so it needs its own way to the error.
      if (!connected) this.loading.error = unreachable
    } catch (failure) {
      this.loading.error = settingsErrorText(failure, unreachable)
    } finally {
      this.checking.delete(workspaceID)
    }
  }

  async remove({ workspaceID }: SshWorkspaceView, removed?: (project: SshWorkspace) => void) {
    if (this.removing) return
    this.removing = true
    try {
      // When the host answers false, the row and `doomed` stay as they are, while `finally` still
      // frees `removing`.
      if (!(await desktopApi.removeSshWorkspace(workspaceID))) return
      this.projects = this.projects.filter(({ workspace }) => workspace.workspaceID !== workspaceID)
      removed?.({ kind: "ssh", workspaceID })
    } catch (failure) {
      this.loading.error = settingsErrorText(failure, "Не удалось удалить SSH-подключение")
    } finally {
      this.removing = false
    }
    // Reached after a success and after a failure, but not after the early returns.
    this.doomed = undefined
  }
}
