// The JSON that the user types or pastes into the MCP forms. Each reader throws what the user has to mend.
import type { McpServerConfig } from "../../../bridge/records/agent-settings.ts"
import { asObject, type JsonObject, parseJson } from "../../render/json.ts"

export interface NamedServer {
  name: string
  config: McpServerConfig
}

/** Trimmed; empty for anything but a text. */
const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "")

/**
 * An empty object passes, so "{}" is a valid way to send no values. A blank key fails.
 */
function isStringMap(value: unknown): value is Record<string, string> {
  const map = asObject(value)
  return !!map && Object.entries(map).every(([key, item]) => key.trim() !== "" && typeof item === "string")
}

/**
 * Malformed JSON and JSON of another shape end in the same message, which `label` opens with the
 * field's name.
 */
export function parseStringMapJson(text: string, label: string): Record<string, string> {
  const map = parseJson(text)
  if (!isStringMap(map)) throw new Error(`${label}: укажите JSON-объект со строковыми значениями`)
  return map
}

/** Reads the document that the instructions of MCP servers print for copying. */
export function parseMcpServersJson(text: string): NamedServer {
  const document = parseJson(text)
  // Checked apart from the next step, so that "null", which is valid JSON, gets the message about
  // `mcpServers` instead.
  if (document === undefined) throw new Error("Вставьте корректный JSON из инструкции MCP-сервера")
  const servers = asObject(asObject(document)?.mcpServers)
  if (!servers) throw new Error("Нужен JSON с объектом «mcpServers»")
  const [first, ...others] = Object.entries(servers)
  // None and several are refused alike.
  if (!first || others.length > 0) throw new Error("Добавляйте по одному MCP-серверу за раз")
  const name = first[0].trim()
  const entry = asObject(first[1])
  if (!name || !entry) throw new Error("Конфигурация MCP-сервера имеет неверный формат")
  return { name, config: readEntry(entry) }
}

/**
 * The kind follows from which of `command` and `url` has text, and the entry's own `type` isn't
 * read. A value that isn't a text counts as empty, so a command given as a list ends in the
 * request for one of the two.
 */
function readEntry(entry: JsonObject): McpServerConfig {
  const program = textOf(entry.command)
  const url = textOf(entry.url)
  if (program && url) throw new Error("Укажите либо command, либо url")
  if (url) {
    const headers = readStringMap(entry, "headers")
    return { type: "remote", url, ...(headers && { headers }) }
  }
  if (!program) throw new Error("Для MCP-сервера укажите command или url")
  const command = [program, ...readArguments(entry)]
  const cwd = textOf(entry.cwd)
  // The pasted field is called `env`, the stored one `environment`.
  const environment = readStringMap(entry, "env")
  return { type: "local", command, ...(cwd && { cwd }), ...(environment && { environment }) }
}

function readArguments({ args = [] }: JsonObject): string[] {
  // `textOf` serves as the test too: a blank or non-text item gives "", which is falsy. A missing
  // `args` means none, but null is refused.
  if (Array.isArray(args) && args.every(textOf)) return args.map(textOf)
  throw new Error("Поле «args» должно быть списком непустых строк")
}

function readStringMap(entry: JsonObject, field: string) {
  const map = entry[field]
  // A missing field gives undefined and its key is left out by the caller, while an empty object
  // is kept.
  if (map === undefined || isStringMap(map)) return map
  throw new Error(`Поле «${field}» должно быть объектом со строковыми значениями`)
}
