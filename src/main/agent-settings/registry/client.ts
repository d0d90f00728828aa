// The client of the public catalogue of MCP servers. It sends no credentials and keeps nothing.
import { fetch } from "@zodezidez/core/util/fetch"
import type { RegistryListRequest, RegistryPage } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, type Loose, present, recordOf } from "../../chat/model/loose.ts"
import { isEntryName, trimmedOf } from "../values.ts"
import { registryCard } from "./card.ts"
import { installationOf, installConfig } from "./installation.ts"

const OFFICIAL_REGISTRY = "https://registry.modelcontextprotocol.io"
const PAGE_SIZE = 24
const REQUEST_TIMEOUT = 10_000
const MAX_ANSWER_SIZE = 16 * 1024 * 1024
const BAD_ANSWER = "Official MCP Registry вернул некорректный ответ"

function endpoint() {
  const origin = process.env.ZODEZIDEZ_MCP_REGISTRY_URL?.trim() || OFFICIAL_REGISTRY
  return `${origin.replace(/\/+$/, "")}/v0.1/servers`
}

const detailUrl = (id: string) => `${endpoint()}/${encodeURIComponent(id)}/versions/latest`

/** The body is missing when it is too large. */
async function download(url: string) {
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT)
  const response = await fetch(url, { headers: { Accept: "application/json" }, signal })
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > MAX_ANSWER_SIZE) return { response }
    chunks.push(chunk)
  }
  return { response, body: Buffer.concat(chunks).toString() }
}

async function registryRequest(url: string): Promise<Loose> {
  const { response, body } = await download(url).catch((cause) => {
    throw new Error("Не удалось связаться с Official MCP Registry", { cause })
  })
  if (!response.ok) throw new Error(`Official MCP Registry ответил с ошибкой ${response.status}`)
  if (body === undefined) throw new Error(BAD_ANSWER)
  return fieldsOf(JSON.parse(body))
}

export async function listMcpRegistryServers({ query, cursor }: RegistryListRequest = {}): Promise<RegistryPage> {
  const search = present({
    limit: `${PAGE_SIZE}`,
    version: "latest",
    search: trimmedOf(query),
    cursor: trimmedOf(cursor),
  })
  const { servers, metadata } = await registryRequest(`${endpoint()}?${new URLSearchParams(search)}`)
  if (!Array.isArray(servers)) throw new Error(BAD_ANSWER)
  return present({
    servers: servers.flatMap((each) => registryCard(fieldsOf(fieldsOf(each).server), detailUrl) ?? []),
    nextCursor: trimmedOf(fieldsOf(metadata).nextCursor),
  })
}

function registryServerName(value: string) {
  const id = value.trim()
  if (!/^[a-zA-Z0-9][a-zA-Z0-9._/-]{0,199}$/.test(id)) throw new Error("Идентификатор расширения недействителен")
  return id
}

function configName(id: string) {
  const name = id.replaceAll("/", "-")
  if (!isEntryName(name)) throw new Error("Идентификатор расширения нельзя использовать как имя MCP-сервера")
  return name
}

/** The entry that installs the latest version of a server, with the user's values for its fields. */
export async function resolveMcpRegistryInstallation(request: { id: string; values?: Loose | undefined }) {
  const id = registryServerName(request.id)
  const answer = await registryRequest(detailUrl(id))
  const record = recordOf(answer.server) ?? answer
  const installation = registryCard(record, detailUrl)?.id === id && installationOf(record)
  if (!installation) throw new Error("Для этого расширения нет поддерживаемой схемы установки из Official MCP Registry")
  const config = installConfig(installation, request.values ?? {})
  return { name: configName(id), config }
}
