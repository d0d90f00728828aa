// The channels that add, change, check and remove projects on SSH hosts.
import { join } from "node:path"
import type { SshConnectionFields, SshConnectResult } from "../../../bridge/records/ssh.ts"
import type { SshOverviewHydrator } from "../../chat/overview/ssh-overview.ts"
import type { Shell, ShellPage } from "../../shell/contract.ts"
import type { ReportProgress, SshWorkspaceService } from "../../ssh/contract.ts"
import { listSshConnectionProfiles } from "../../ssh/profiles/profiles.ts"
import type { Handlers } from "../handler.ts"
import { trimmedInput } from "../requests/input.ts"
import { sshDirectoryBrowseRequest, sshWorkspaceRequest, sshWorkspaceUpdateRequest } from "../requests/ssh.ts"

interface Needs {
  /**
   * The app part gives the home folder for the SSH profiles, and the system part opens the dialog
   * for a key file.
   */
  readonly shell: Pick<Shell, "app" | "system">
  readonly sshWorkspaces: SshWorkspaceService
  readonly sshOverview: Pick<SshOverviewHydrator, "clear">
}

/**
 * Builds the callback that reports a connection's progress to one page. The operation id goes with
 * each event, so the page can tell which attempt it belongs to.
 */
const progressTo =
  (page: ShellPage, { operationID }: SshConnectionFields): ReportProgress =>
  (progress) => {
    // Without an operation id nothing is pushed. A page closed during the attempt is skipped as
    // well, and the connection itself goes on.
    if (operationID && !page.isDestroyed) page.push("ssh:event", { operationID, progress })
  }

export const sshHandlers = ({ shell, sshWorkspaces, sshOverview }: Needs) => {
  // Clears the overview kept for a workspace once its connection is ready, so that it is loaded
  // anew. Other results carry on unchanged.
  const withFreshOverview = (result: SshConnectResult) => {
    if (result.status === "ready") sshOverview.clear(result.workspace.workspaceID)
    return result
  }

  return {
    "ssh:profiles": () => listSshConnectionProfiles(join(shell.app.paths.home, ".ssh")),
    "ssh:select-private-key": async ({ page }) =>
      (await shell.system.pickFile(page, { title: "Выберите SSH-ключ" })) ?? "",
    "ssh:browse-directories": (_, value) => sshWorkspaces.browseDirectories(sshDirectoryBrowseRequest(value)),

    "ssh:connect": async ({ page }, value) => {
      const fields = sshWorkspaceRequest(value)
      // The same parsed fields go to the service and to the progress callback, so both work with
      // one operation id.
      return withFreshOverview(await sshWorkspaces.connect(fields, progressTo(page, fields)))
    },
    "ssh:update": async ({ page }, value) => {
      // The workspace names the project to change; the rest, operation id included, describes the
      // new connection.
      const { workspace, ...fields } = sshWorkspaceUpdateRequest(value)
      const result = await sshWorkspaces.update(workspace.workspaceID, fields, progressTo(page, fields))
      // The old id may be gone, and its failed loads would be tried again for ever.
      if (result.status === "ready") sshOverview.clear(workspace.workspaceID)
      // The result may carry another id than the request: when "a" becomes "b", the line above
      // clears "a" and this one clears "b". An update that is not ready clears neither.
      return withFreshOverview(result)
    },
    "ssh:cancel": (_, operationID) => sshWorkspaces.cancel(trimmedInput(operationID)),
    "ssh:remove": async (_, value) => {
      const workspaceID = trimmedInput(value)
      const isRemoved = await sshWorkspaces.remove(workspaceID)
      // Cleared only after a removal that took place, so a project that stays also keeps its
      // overview.
      if (isRemoved) sshOverview.clear(workspaceID)
      return isRemoved
    },

    "ssh:list": () => sshWorkspaces.list(),
    "ssh:is-workspace": (_, workspaceID) => sshWorkspaces.hasWorkspace(trimmedInput(workspaceID)),
    "ssh:open": (_, workspaceID) => sshWorkspaces.allowSignIn(trimmedInput(workspaceID)),
    "ssh:status": (_, workspaceID) => sshWorkspaces.status(trimmedInput(workspaceID)),
    "ssh:reconnect": async (_, value) => {
      const workspaceID = trimmedInput(value)
      // This is what sets reconnecting apart from ssh:status: a sign-in is allowed first, and the
      // status is asked for only once that has finished.
      await sshWorkspaces.allowSignIn(workspaceID)
      return sshWorkspaces.status(workspaceID)
    },
  } satisfies Handlers
}
