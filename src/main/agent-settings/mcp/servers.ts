// Lists, saves and deletes the MCP servers of a scope. Their statuses are always those of the project.
import { own } from "@zodezidez/core/util/merge"
import type { McpServerConfig, McpServerView } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, type Loose, recordOf } from "../../chat/model/loose.ts"
import { requestJson } from "../../server/request.ts"
import { deleteEntry, readEntry } from "../entry.ts"
import { getZodezIdezConfig, type SettingsTarget, writeEdits } from "../target.ts"
import { INVALID, mcpInput, mcpStatus, viewConfig } from "./config.ts"
import { mcpEdits } from "./edits.ts"

async function listMcpStatuses({ server, directory }: SettingsTarget) {
  const statuses = recordOf(await requestJson(server, "/mcp", { query: { directory } }))
  if (!statuses) throw new Error("Сервер вернул некорректные статусы MCP")
  return statuses
}

async function readServers(target: SettingsTarget) {
  const [config, statuses] = await Promise.all([getZodezIdezConfig(target), listMcpStatuses(target)])
  return { entries: fieldsOf(config.mcp), statuses }
}

const view = (name: string, config: McpServerConfig, statuses: Loose): McpServerView => ({
  name,
  config: viewConfig(config),
  status: mcpStatus(own(statuses, name)) ?? { status: "disabled" },
})

export async function listMcpServers(target: SettingsTarget): Promise<McpServerView[]> {
  const { entries, statuses } = await readServers(target)
  return Object.entries(entries)
    .flatMap(([name, entry]) => {
      const config = mcpInput(entry)
      return config ? [view(name, config, statuses)] : []
    })
    .sort((left, right) => left.name.localeCompare(right.name))
}

export async function saveMcpServer(
  target: SettingsTarget,
  request: { name: string; config: unknown; shown?: unknown },
) {
  const config = mcpInput(request.config)
  if (!config) throw new Error(INVALID)
  const entry = await readEntry(target, "mcp", request.name, request.shown)
  await writeEdits(target, mcpEdits(entry, config, mcpInput(request.shown)))
  const name = entry.keys.at(-1)!
  const { entries, statuses } = await readServers(target)
  return view(name, mcpInput(own(entries, name)) ?? config, statuses)
}

export const deleteMcpServer = (target: SettingsTarget, name: string) => deleteEntry(target, "mcp", name)
