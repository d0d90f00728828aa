// The handlers of every area of the bridge, each given the services that it names.
import { coveringEveryChannel } from "../ipc/handler.ts"
import { accountHandlers } from "../ipc/handlers/account.ts"
import { agentHandlers } from "../ipc/handlers/agent.ts"
import { agentSettingsHandlers } from "../ipc/handlers/agent-settings.ts"
import { appHandlers } from "../ipc/handlers/app.ts"
import { browserHandlers } from "../ipc/handlers/browser.ts"
import { chatHandlers } from "../ipc/handlers/chats.ts"
import { fileHandlers } from "../ipc/handlers/files.ts"
import { gitHandlers } from "../ipc/handlers/git.ts"
import { gitHubHandlers } from "../ipc/handlers/github.ts"
import { runHandlers } from "../ipc/handlers/runs.ts"
import { serverHandlers } from "../ipc/handlers/server.ts"
import { skillHandlers } from "../ipc/handlers/skills.ts"
import { sshHandlers } from "../ipc/handlers/ssh.ts"
import { terminalHandlers } from "../ipc/handlers/terminals.ts"
import { worktreeHandlers } from "../ipc/handlers/worktrees.ts"
import type { Services } from "./services.ts"

/**
 * Calls the factory of each area once and hands the resulting list to `coveringEveryChannel`,
 * whose result `servePages` registers with the shell. Every factory gets the same `services`
 * object, so areas that use the same account, terminals or servers act on the same instances. The
 * services must be complete before this runs, which is why `servePages` awaits them first. A new
 * area has to be added to this list by hand, as nothing here looks for handler modules.
 */
export const createHandlers = (services: Services) =>
  coveringEveryChannel([
    accountHandlers(services),
    agentHandlers(services),
    agentSettingsHandlers(services),
    appHandlers(services),
    browserHandlers(services),
    chatHandlers(services),
    fileHandlers(services),
    gitHandlers(services),
    gitHubHandlers(services),
    runHandlers(services),
    serverHandlers(services),
    skillHandlers(services),
    sshHandlers(services),
    terminalHandlers(services),
    worktreeHandlers(services),
  ])
