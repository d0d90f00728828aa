// Decides what saving an MCP server changes in the files. The page never sees secrets, so one that it leaves out stays
// where it is; and a project's file gets nothing of the user's global entry but what it needs to be valid.
import type { McpServerConfig } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, type Loose, present, recordOf } from "../../chat/model/loose.ts"
import type { PlacedEdit } from "../../config-files/config-file.ts"
import { CLEARED_ELSEWHERE, changedFields, type Entry, entryEdits, fieldEdits, SET_ELSEWHERE } from "../entry.ts"
import { mcpInput, openFields, redactUrlUserinfo } from "./config.ts"
import { carriesKey } from "./literal-keys.ts"

const KEY_WOULD_BE_COPIED =
  "В адресе или команде этого MCP-сервера может быть ключ, и он попал бы в файл проекта. " +
  "Измените сервер для всех проектов или замените там ключ ссылкой {env:ИМЯ}"

export function mcpEdits(entry: Entry, next: McpServerConfig): PlacedEdit[] {
  const isDefinedHere = entry.own.type !== undefined
  // The server does not know an entry that was added by hand since it read the files.
  const previous = mcpInput(entry.resolved) ?? mcpInput(entry.own)
  if (previous?.type !== next.type) return entryEdits(entry, { ...next })
  if (emptiesSecretsOfAnotherLayer(entry.own, previous, next)) throw new Error(CLEARED_ELSEWHERE)

  const changes = {
    ...changedFields(entry, openFields(previous), openFields(next)),
    ...preserveMcpSecrets(entry.own, previous, next),
  }
  // The page switches a server on by leaving the field out, which would let another layer's "off" through.
  const isOffElsewhere = entry.inherited.enabled === false || entry.own.enabled === undefined
  if (previous.enabled === false && next.enabled === undefined && isOffElsewhere) changes.enabled = true
  return isDefinedHere ? fieldEdits(entry, changes) : entryEdits(entry, override(entry, previous, changes))
}

/** The server merges maps, so an empty one takes nothing away. Only a new address makes it drop the headers. */
function emptiesSecretsOfAnotherLayer(own: Loose, previous: McpServerConfig, next: McpServerConfig) {
  const field = next.type === "local" ? "environment" : "headers"
  const namesIn = (config: object) => Object.keys(fieldsOf(fieldsOf(config)[field]))
  const isEmptied = fieldsOf(next)[field] !== undefined && namesIn(next).length === 0
  const isMoved = next.type === "remote" && previous.type === "remote" && next.url !== redactUrlUserinfo(previous.url)
  return isEmptied && !isMoved && namesIn(own).length === 0 && namesIn(previous).length > 0
}

/** The changes of the secret fields. Headers stay with their origin, OAuth settings with their address. */
function preserveMcpSecrets(own: Loose, previous: McpServerConfig, next: McpServerConfig): Record<string, unknown> {
  if (next.type === "local" || previous.type === "local") {
    return present({ environment: next.type === "local" ? next.environment : undefined })
  }
  const { headers, oauth } = next
  const isSameUrl = next.url === redactUrlUserinfo(previous.url)
  const isSameOrigin = URL.parse(next.url)?.origin === URL.parse(previous.url)?.origin
  const kept = present({ clientSecret: isSameUrl ? recordOf(own.oauth)?.clientSecret : undefined })
  return {
    ...((headers || !isSameOrigin) && { headers }),
    ...((oauth !== undefined || !isSameUrl) && { oauth: oauth && { ...kept, ...oauth } }),
  }
}

/** A project's say about a server that another layer defines; nothing when it has none. */
function override(entry: Entry, previous: McpServerConfig, changes: Loose): Loose | undefined {
  const fields = present({ ...entry.own, ...changes })
  const names = Object.keys(fields)
  if (names.length === 0) return undefined
  if (names.every((name) => name === "enabled")) return fields

  // Anything more than the switch is valid only beside the server's type and its address or command.
  const field = previous.type === "local" ? "command" : "url"
  const value = fieldsOf(fields)[field] ?? entry.inherited[field]
  // Without the spelling of the defining file there is no telling which of the shown values were references.
  if (entry.inherited.type !== previous.type) throw new Error(SET_ELSEWHERE)
  if (carriesKey(entry.inherited[field], value)) throw new Error(KEY_WOULD_BE_COPIED)
  return { type: previous.type, [field]: value, ...fields }
}
