// What a row says about a configured MCP server.
import type { McpServerView, McpServerViewConfig } from "../../../bridge/records/agent-settings.ts"

const STATUSES = {
  connected: { text: "Подключён", tone: "success" },
  disabled: { text: "Отключён в конфигурации", tone: "neutral" },
  needs_auth: { text: "Нужна авторизация", tone: "neutral" },
  needs_client_registration: { text: "Нужна регистрация клиента", tone: "danger" },
  failed: { text: "Ошибка подключения", tone: "danger" },
} as const

/** Nothing for a server that is off for another reason than its own entry. */
export const statusOf = ({ status: { status }, config }: McpServerView) =>
  status === "disabled" && config.enabled !== false ? undefined : STATUSES[status]

export const targetOf = (config: McpServerViewConfig) =>
  config.type === "local" ? config.command.join(" ") : config.url

/** The address of a remote server, when a browser can open it. */
export const siteOf = (config: McpServerViewConfig) =>
  config.type === "remote" && /^https?:$/.test(URL.parse(config.url)?.protocol ?? "") ? config.url : undefined

export const hasSecrets = (config: McpServerViewConfig) =>
  Boolean((config.type === "local" ? config.environmentKeys : config.headerNames)?.length)
