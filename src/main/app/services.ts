// The one place where the host's services are made and handed to each other. Making them starts only the personal
// account service: start-up calls `start` once the window is open, and the quit sequence calls `stop`.
import { join } from "node:path"
import type { Diagnostics } from "../diagnostics/log.ts"
import { createGitHubLogins } from "../git/github/logins.ts"
import { stopLocalGit } from "../git/local-git.ts"
import { broadcaster } from "../ipc/register.ts"
import { createWorkspaces } from "../ipc/workspaces.ts"
import { createLocalServer } from "../server/local-server.ts"
import type { Shell } from "../shell/contract.ts"
import { createSshWorkspaces } from "../ssh/service.ts"
import { createTerminals } from "../terminals/terminals.ts"
import { createFeedClient } from "../updates/feed-client.ts"
import { createUpdates } from "../updates/updates.ts"
import { builtFiles } from "../util/built-files.ts"
import { canonicalGlobalConfigDirectory } from "../util/config-directory.ts"
import { defaultDirectory } from "../util/default-directory.ts"
import { createWorktrees } from "../worktrees/worktrees.ts"
import { startAccount } from "./account.ts"
import { createChatServices } from "./chat.ts"

/**
 * Makes the services in the order in which they need each other: the account first, since the SSH
 * workspaces take its gateway address, then the workspaces and the local server, and then the chat
 * services that build on all of these. Everything ends up in one flat object that the handlers and
 * start-up share. Its type is derived from what `createServices` returns, so a service added there
 * appears in `Services` without a second declaration.
 */
export type Services = Awaited<ReturnType<typeof createServices>>

export const createServices = async (shell: Shell, { writeDiagnostic }: Pick<Diagnostics, "writeDiagnostic">) => {
  const broadcast = broadcaster(shell)
  const { account, stopService } = await startAccount(shell)
  const sshWorkspaces = createSshWorkspaces({
    secrets: shell.secrets,
    userData: shell.app.paths.userData,
    serverFolder: builtFiles().server,
    skillFolder: join(canonicalGlobalConfigDirectory(), "skill"),
    gatewayUrl: account.gatewayUrl,
    writeDiagnostic,
  })
  const workspaces = createWorkspaces({ sshWorkspaces, writeDiagnostic })
  const localServer = createLocalServer({
    app: shell.app,
    children: shell.child,
    account,
    serverFolder: builtFiles().server,
    directory: defaultDirectory({ packaged: shell.app.isPackaged, root: shell.app.paths.root }),
    // The local server and `chat` need each other, so this looks `chat` up only when it is called.
    // A call before `chat` is assigned below would throw a ReferenceError, and so would passing
    // the method directly.
    stopEventSubscriptions: (): void => chat.relay.stopEventSubscriptions(),
    broadcast,
    writeDiagnostic,
  })
  const chat = createChatServices(shell, {
    workspaces,
    localServer,
    sshWorkspaces,
    account,
    broadcast,
    writeDiagnostic,
  })
  // Both kinds of server, local and SSH, are told of a sign-in, because a running one may hold an
  // earlier token.
  account.onSignIn(localServer.stopServerWithOtherToken)
  account.onSignIn(sshWorkspaces.stopServersWithOtherToken)
  const terminals = createTerminals()
  const gitHubLogins = createGitHubLogins(shell.system)
  const updates = createUpdates({
    createClient: (log) => createFeedClient(shell.app, log),
    stopServer: localServer.stopServer,
    broadcast,
    writeDiagnostic,
  })

  return {
    shell,
    writeDiagnostic,
    broadcast,
    account,
    sshWorkspaces,
    workspaces,
    localServer,
    ...chat,
    terminals,
    gitHubLogins,
    worktrees: createWorktrees({ terminals, approvalModes: chat.approvalModes, writeDiagnostic }),
    updates,

    start() {
      account.inbox.start()
      // Not awaited, so `start` returns without waiting for the updates.
      void updates.startUpdates()
    },

    async stop() {
      account.stopVeltoSignIn()
      account.inbox.stop()
      updates.stopUpdates()
      terminals.stopAll()
      gitHubLogins.stop()
      chat.sshOverview.clearAll()
      // These three don't depend on each other's end and stop side by side, but the account
      // service below waits for all of them.
      await Promise.all([localServer.stopServer(), sshWorkspaces.stop(), stopLocalGit()])
      // Last, or the agent servers would take it for a failure of their runs.
      await stopService()
    },
  }
}
