// The channels of the agent's settings: MCP servers and their registry, rules, modes and execution. Each works with the
// server and the files of the project's own machine.
import type { ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import { getExecutionSettings, saveExecutionSettings } from "../../agent-settings/execution.ts"
import { deleteMcpServer, listMcpServers, saveMcpServer } from "../../agent-settings/mcp/servers.ts"
import { redaroZiverEdozOdez, veveVizirAzarUrova, vudoVozarEdorErir } from "../../agent-settings/modes.ts"
import { listMcpRegistryServers, resolveMcpRegistryInstallation } from "../../agent-settings/registry/client.ts"
import { deleteProjectRule, listProjectRules, saveProjectRule } from "../../agent-settings/rules.ts"
import type { SettingsTarget } from "../../agent-settings/target.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import * as Requests from "../requests/agent-settings.ts"
import { zodezidezScopeRequest } from "../requests/workspace.ts"
import type { Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly servers: Pick<Servers, "openProject" | "fileSteps">
  readonly workspaces: Workspaces
  readonly writeDiagnostic: WriteDiagnostic
}

/**
 * Most channels go through `handler`, which validates, opens the project and runs one operation.
 * The registry list belongs to no project, and an installation needs another order, so these two
 * are written out.
 */
export function agentSettingsHandlers({ servers, workspaces, writeDiagnostic }: Needs) {
  // Builds what the operations work on. The file steps are asked for after the project has opened,
  // so a project that cannot be opened fails before that. The server and the files both come from
  // the same `workspace`, which keeps an SSH project's settings on its own machine.
  async function open(context: RequestContext, { workspace, scope }: ScopeRequest): Promise<SettingsTarget> {
    const { server, directory } = await servers.openProject(context, workspace)
    return { server, directory, scope, files: await servers.fileSteps(workspace), writeDiagnostic }
  }

  // Operations that take the target and the whole request are passed as they are; those that want
  // a single field, such as a name or an id, get a small adapter in the table below.
  const handler =
    <Request extends ScopeRequest, Answer>(
      validate: (value: unknown) => Request,
      operation: (target: SettingsTarget, request: Request) => Promise<Answer>,
    ) =>
    async (context: RequestContext, value: unknown) => {
      // Validation comes first, so a malformed request throws before `open` can start a server for
      // it.
      const request = validate(value)
      return operation(await open(context, request), request)
    }

  return {
    "mcp:list": handler(zodezidezScopeRequest, listMcpServers),
    "mcp:save": handler(Requests.mcpSaveRequest, saveMcpServer),
    "mcp:delete": handler(Requests.namedZodezIdezScopeRequest, (target, { name }) => deleteMcpServer(target, name)),

    "mcp:registry-list": (_, value) => listMcpRegistryServers(Requests.mcpRegistryListRequest(value)),
    // `handler` would open the project before its operation, and so before the registry has
    // answered. Here the order is validate, resolve the workspace, ask the registry, open, save.
    async "mcp:registry-install"(context, value) {
      const request = Requests.workspaceMcpRegistryInstallRequest(value)
      // An unknown project asks no registry, and a refusal of the registry starts no server.
      await workspaces.resolve(request.workspace)
      const installation = await resolveMcpRegistryInstallation(request)
      // From here on an installation is an ordinary save: the registry's answer goes through the
      // same `saveMcpServer` as a server that the user has typed in.
      return saveMcpServer(await open(context, request), installation)
    },

    "project-rules:list": handler(zodezidezScopeRequest, listProjectRules),
    "project-rules:save": handler(Requests.projectRuleSaveRequest, saveProjectRule),
    "project-rules:delete": handler(Requests.projectRuleDeleteRequest, (target, { source }) =>
      deleteProjectRule(target, source),
    ),

    "zodezidez-settings:modes": handler(zodezidezScopeRequest, veveVizirAzarUrova),
    "zodezidez-settings:save-mode": handler(Requests.modeSaveRequest, vudoVozarEdorErir),
    "zodezidez-settings:delete-mode": handler(Requests.modeDeleteRequest, (target, { id }) =>
      redaroZiverEdozOdez(target, id),
    ),

    "zodezidez-settings:execution": handler(zodezidezScopeRequest, getExecutionSettings),
    "zodezidez-settings:save-execution": handler(Requests.executionSettingsSaveRequest, (target, { settings }) =>
      saveExecutionSettings(target, settings),
    ),
  } satisfies Handlers
}
