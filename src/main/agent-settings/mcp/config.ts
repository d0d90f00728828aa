// An MCP server's entry: how it is read, what the page may save, and what the page may see of it.
import { isDeepStrictEqual } from "node:util"
import type {
  McpOAuth,
  McpServerConfig,
  McpServerStatus,
  McpServerViewConfig,
} from "../../../bridge/records/agent-settings.ts"
import { booleanOf, fieldsOf, oneOf, present, recordOf } from "../../chat/model/loose.ts"
import { portOf, positiveIntegerOf, stringMapOf, trimmedOf } from "../values.ts"

export const INVALID = "Проверьте параметры MCP-сервера"
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"]

function oauthInput(value: unknown): McpOAuth | false | undefined {
  if (value === false) return false
  const oauth = recordOf(value)
  if (!oauth) return undefined
  return present({
    clientId: trimmedOf(oauth.clientId),
    clientSecret: trimmedOf(oauth.clientSecret),
    scope: trimmedOf(oauth.scope),
    callbackPort: portOf(oauth.callbackPort),
    redirectUri: trimmedOf(oauth.redirectUri),
  })
}

/** An argument may be empty. */
const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string")

export function mcpInput(value: unknown): McpServerConfig | undefined {
  const entry = fieldsOf(value)
  const { type, command } = entry
  const options = { enabled: booleanOf(entry.enabled), timeout: positiveIntegerOf(entry.timeout) }
  if (type === "local" && isTexts(command)) {
    const environment = stringMapOf(entry.environment)
    return present({ type, command, cwd: trimmedOf(entry.cwd), environment, ...options })
  }
  const url = trimmedOf(entry.url)
  if (type !== "remote" || !url) return undefined
  return present({ type, url, headers: stringMapOf(entry.headers), ...options, oauth: oauthInput(entry.oauth) })
}

/** The rules hold for what the user changes. What somebody has written into the `stored` entry by hand may stay. */
export function validateMcpInput(value: unknown, stored?: McpServerConfig): McpServerConfig {
  const config = mcpInput(value)
  if (!config) throw new Error(INVALID)
  if (config.type === "local") {
    const isStored = stored?.type === "local" && isDeepStrictEqual(config.command, stored.command)
    if (!isStored && config.command[0]?.trim() === "") throw new Error(INVALID)
  } else if (stored?.type !== "remote" || config.url !== redactUrlUserinfo(stored.url)) requireSafeUrl(config.url)
  return config
}

function requireSafeUrl(text: string) {
  const url = URL.parse(text)
  if (!url || !["https:", "http:"].includes(url.protocol)) throw new Error("Укажите корректный HTTP(S) URL MCP-сервера")
  if (url.username || url.password) throw new Error("URL MCP-сервера не должен содержать имя пользователя или пароль")
  if (url.protocol === "http:" && !LOOPBACK_HOSTS.includes(url.hostname)) {
    throw new Error("Удалённые MCP-серверы должны использовать HTTPS")
  }
}

export function redactUrlUserinfo(text: string) {
  const url = URL.parse(text)
  if (!url) return text.replace(/^(https?:\/\/)[^/?#@]*@/i, "$1")
  if (!url.username && !url.password) return text
  url.username = ""
  url.password = ""
  return url.href
}

/** The fields that the page is shown and sends back. */
export function openFields(config: McpServerConfig) {
  const { enabled, timeout } = config
  return config.type === "local"
    ? present({ type: config.type, command: config.command, cwd: config.cwd, enabled, timeout })
    : present({ type: config.type, url: redactUrlUserinfo(config.url), enabled, timeout })
}

export function viewConfig(config: McpServerConfig): McpServerViewConfig {
  const secrets = config.type === "local" ? config.environment : config.headers
  if (!secrets) return openFields(config)
  return {
    ...openFields(config),
    [config.type === "local" ? "environmentKeys" : "headerNames"]: Object.keys(secrets).sort(),
  }
}

export function mcpStatus(value: unknown): McpServerStatus | undefined {
  const fields = fieldsOf(value)
  const plain = oneOf(fields.status, ["connected", "disabled", "needs_auth"])
  if (plain) return { status: plain }
  const status = oneOf(fields.status, ["failed", "needs_client_registration"])
  const error = trimmedOf(fields.error)
  return status && error ? { status, error } : undefined
}
