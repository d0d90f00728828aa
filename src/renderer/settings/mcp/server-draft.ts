// The fields of the MCP forms as they are typed, and the entries made of them. A secret field that is left empty sends
// nothing, so the host keeps what it has.
import type { McpServerConfig, McpServerViewConfig } from "../../../bridge/records/agent-settings.ts"
import { argumentsOf, commandText } from "./command-lines.ts"
import { type NamedServer, parseMcpServersJson, parseStringMapJson } from "./server-json.ts"

export interface ServerDraft {
  type: McpServerConfig["type"]
  /** One argument on each line. */
  command: string
  cwd: string
  url: string
  environment: string
  headers: string
  enabled: boolean
  timeout: string
}

export interface NewServerDraft extends ServerDraft {
  /** Wins over all other fields when it is filled in. */
  json: string
  name: string
}

export const INVALID_DRAFT = "Проверьте параметры MCP-сервера"
export const INVALID_TIMEOUT = "Таймаут должен быть положительным целым числом в миллисекундах"

const DECIMAL = /^\+?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i
const BLANK = { command: "", cwd: "", url: "", environment: "", headers: "", enabled: true, timeout: "" }

export const emptyDraft = (): NewServerDraft => ({ ...BLANK, type: "local", json: "", name: "" })

export const isBlankDraft = ({ type: _type, enabled, ...texts }: NewServerDraft) =>
  enabled && Object.values(texts).every((text) => text.trim() === "")

export const draftOf = (config: McpServerViewConfig): ServerDraft => ({
  ...BLANK,
  type: config.type,
  ...(config.type === "local" ? { command: commandText(config.command), cwd: config.cwd ?? "" } : { url: config.url }),
  enabled: config.enabled !== false,
  timeout: config.timeout?.toString() ?? "",
})

export function differsFrom(draft: ServerDraft, config: McpServerViewConfig) {
  return Object.entries(draftOf(config)).some(([field, stored]) => draft[field as keyof ServerDraft] !== stored)
}

/** An empty text is valid: the agent's default holds then. */
export function isValidTimeout(typed: string) {
  const text = typed.trim()
  return text === "" || (DECIMAL.test(text) && Number.isSafeInteger(Number(text)) && Number(text) > 0)
}

export function newServerOf(draft: NewServerDraft): NamedServer {
  if (draft.json.trim()) return parseMcpServersJson(draft.json)
  return { name: draft.name, config: { ...entryOf(draft), enabled: draft.enabled } }
}

/** A save replaces the whole entry, so leaving `enabled` out switches the server on. */
export const editedEntryOf = (draft: ServerDraft): McpServerConfig => ({
  ...entryOf(draft),
  ...(!draft.enabled && { enabled: false }),
})

function entryOf(draft: ServerDraft): McpServerConfig {
  if (!isValidTimeout(draft.timeout)) throw new Error(INVALID_TIMEOUT)
  const timeout = Number(draft.timeout)
  return { ...(draft.type === "local" ? localEntryOf(draft) : remoteEntryOf(draft)), ...(timeout > 0 && { timeout }) }
}

function localEntryOf(draft: ServerDraft): McpServerConfig {
  const command = argumentsOf(draft.command)
  if (command.length === 0) throw new Error("Укажите команду: один аргумент на строку")
  const cwd = draft.cwd.trim()
  const environment = draft.environment.trim() && parseStringMapJson(draft.environment, "Переменные окружения")
  return { type: "local", command, ...(cwd && { cwd }), ...(environment && { environment }) }
}

function remoteEntryOf(draft: ServerDraft): McpServerConfig {
  const url = draft.url.trim()
  if (!url) throw new Error("Укажите URL MCP-сервера")
  const headers = draft.headers.trim() && parseStringMapJson(draft.headers, "Заголовки")
  return { type: "remote", url, ...(headers && { headers }) }
}
