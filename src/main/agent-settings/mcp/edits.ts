// Decides what saving an MCP server changes in the files. The page never sees secrets, so one that it leaves out stays
// where it is; and a project's file gets nothing of the user's global entry but what it needs to be valid.
import type { McpServerConfig } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, type Loose, present, recordOf } from "../../chat/model/loose.ts"
import type { PlacedEdit } from "../../config-files/config-file.ts"
import {
  CHANGED_BY_HAND,
  CLEARED_ELSEWHERE,
  changedFields,
  type Entry,
  entryEdits,
  fieldEdits,
  SET_ELSEWHERE,
  wantedFields,
} from "../entry.ts"
import { mcpInput, openFields, redactUrlUserinfo, validateMcpInput } from "./config.ts"
import { carriesKey } from "./literal-keys.ts"

const KEY_WOULD_BE_COPIED =
  "В адресе или команде этого MCP-сервера может быть ключ, и он попал бы в файл проекта. " +
  "Измените сервер для всех проектов или замените там ключ ссылкой {env:ИМЯ}"

/** `shown` is the entry as the page knew it when the user began to change it. */
export function mcpEdits(entry: Entry, sent: McpServerConfig, shown = mcpInput(entry.shown)): PlacedEdit[] {
  const stored = mcpInput(entry.resolved)
  if (!stored) return entryEdits(entry, { ...validateMcpInput(sent) })

  // The fields of one type mean nothing to the other.
  if (shown && shown.type !== stored.type && sent.type !== stored.type) throw new Error(CHANGED_BY_HAND)
  const current = switchedFields(stored)
  const wanted = wantedFields(shown ? switchedFields(shown) : {}, switchedFields(sent), current)
  const next = validateMcpInput({ ...secretFields(sent), ...wanted }, stored)
  if (stored.type !== next.type) return entryEdits(entry, { ...sent })
  if (emptiesSecretsOfAnotherLayer(entry.own, stored, next)) throw new Error(CLEARED_ELSEWHERE)

  const changes = {
    ...changedFields(entry, current, switchedFields(next)),
    ...preserveMcpSecrets(entry.own, stored, next),
  }
  const isDefinedHere = entry.own.type !== undefined
  return fieldEdits(entry, isDefinedHere ? changes : override(entry, stored, changes))
}

/** Without its switch a server is on. Spelled out, "on" also wins over another layer's "off". */
const switchedFields = (config: McpServerConfig): Loose => ({
  ...openFields(config),
  enabled: config.enabled !== false,
})

const secretFields = (config: McpServerConfig): Loose =>
  config.type === "local" ? { environment: config.environment } : { headers: config.headers, oauth: config.oauth }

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

/** The changes with which a project may have its say about a server that another layer defines. */
function override(entry: Entry, stored: McpServerConfig, changes: Loose): Loose {
  const names = Object.keys(present({ ...entry.own, ...changes }))
  if (names.every((name) => name === "enabled")) return changes

  // Anything more than the switch is valid only beside the server's type and its address or command.
  const field = stored.type === "local" ? "command" : "url"
  const value = { ...entry.inherited, ...entry.own, ...changes }[field]
  // Without the spelling of the defining file there is no telling which of the shown values were references.
  if (entry.inherited.type !== stored.type) throw new Error(SET_ELSEWHERE)
  if (carriesKey(entry.inherited[field], value)) throw new Error(KEY_WOULD_BE_COPIED)
  return { type: stored.type, [field]: value, ...changes }
}
