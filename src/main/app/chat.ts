// Makes the services of the chat and joins them to the servers that they talk to.
import { createApprovalModes } from "../chat/approval/approval-mode.ts"
import { createAutoApproval } from "../chat/approval/auto-approval.ts"
import { createRememberedRules } from "../chat/approval/remembered-rules.ts"
import { getRemoteOverview } from "../chat/overview/chat-overview.ts"
import { SshOverviewHydrator } from "../chat/overview/ssh-overview.ts"
import { ChatNotifications } from "../chat/relay/notifications.ts"
import { createRelay } from "../chat/relay/relay.ts"
import { createServers, type ServersNeeds } from "../ipc/servers.ts"
import type { Shell } from "../shell/contract.ts"

/**
 * Builds the chat services around one set of servers, which has to come first because the relay
 * takes `signOutIfRefused` from it. Approval-mode changes and SSH overview changes leave through
 * the same `broadcast` as `agent:event` messages that carry the workspace, while a failed overview
 * load goes to `writeDiagnostic`. The relay gets the very objects that are returned, so a caller
 * that uses `approvalModes` works on the same instance as the relay.
 */
export function createChatServices(shell: Pick<Shell, "app" | "system" | "window">, needs: ServersNeeds) {
  const { account, sshWorkspaces, broadcast, writeDiagnostic } = needs
  const servers = createServers(needs)
  const notifications = new ChatNotifications(shell, writeDiagnostic)
  const approvalModes = createApprovalModes(createRememberedRules(shell.app.paths.userData), ({ workspace }) =>
    broadcast("agent:event", { type: "approval-mode-changed", workspace }),
  )
  const autoApprovePermission = createAutoApproval()
  const { signOutIfRefused } = servers
  const relay = createRelay({
    notifications,
    approvalModes,
    autoApprovePermission,
    writeDiagnostic,
    signOutIfRefused,
  })
  const sshOverview = new SshOverviewHydrator({
    // Asked for through a function, so the token is read when the hydrator wants it and not while
    // the services are being made.
    getToken: () => account.getVeltoToken(),
    async load({ workspaceID, directory }, token) {
      const server = await sshWorkspaces.server(workspaceID, token)
      // With no server for the workspace, the empty result is passed on and no remote overview is
      // requested.
      return server && getRemoteOverview(server, directory)
    },
    changed: ({ workspaceID }) =>
      broadcast("agent:event", { type: "session-overview-changed", workspace: { kind: "ssh", workspaceID } }),
    failed: ({ workspaceID }) =>
      writeDiagnostic({ event: "ssh", code: "ssh-overview-load-failed", workspaceID, level: "warn" }),
  })
  return { servers, notifications, approvalModes, autoApprovePermission, relay, sshOverview }
}
