// A scripted MCP registry on loopback. Give its `env` to the app, or stub the variable in a test of the host.
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"

export type RegistryRecord = { name: string; title?: string; description?: string } & Record<string, unknown>

/** Its address is a closed port of this machine, so an installed copy reaches nobody. */
export const remoteRecord = (name: string, fields: object = {}): RegistryRecord => ({
  name,
  description: `Описание ${name}`,
  remotes: [
    {
      type: "streamable-http",
      url: "https://127.0.0.1:9/mcp",
      headers: [{ name: "Authorization", description: "Ключ доступа", isRequired: true, isSecret: true }],
    },
  ],
  ...fields,
})

/** Listed, but not installable. */
export const manualRecord = (name: string, fields: object = {}) => remoteRecord(name, { remotes: [], ...fields })

export type ScriptedRegistry = Awaited<ReturnType<typeof startRegistry>>

export async function startRegistry(records: RegistryRecord[] = []) {
  /** A test may change both at any time. A `failure` is the status of every answer, or cuts every connection. */
  const state: { records: RegistryRecord[]; failure?: number | "unreachable" | undefined } = { records }
  const requests: URL[] = []

  function answer({ pathname, searchParams }: URL) {
    const id = /^\/v0\.1\/servers\/([^/]+)\/versions\/latest$/.exec(pathname)?.[1]
    const server = id && state.records.find(({ name }) => name === decodeURIComponent(id))
    if (pathname !== "/v0.1/servers") return server && { server }
    const search = (searchParams.get("search") ?? "").toLowerCase()
    const found = state.records.filter(({ name, title = "" }) => `${name} ${title}`.toLowerCase().includes(search))
    const start = Number(searchParams.get("cursor"))
    const end = start + Number(searchParams.get("limit"))
    const servers = found.slice(start, end).map((server) => ({ server }))
    return { servers, metadata: end < found.length ? { nextCursor: `${end}` } : {} }
  }

  const server = createServer((request, response) => {
    const url = new URL(request.url!, "http://registry")
    requests.push(url)
    if (state.failure === "unreachable") return void request.socket.destroy()
    const body = answer(url)
    response.writeHead(state.failure ?? (body ? 200 : 404), { "Content-Type": "application/json" })
    response.end(JSON.stringify(body ?? {}))
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    url,
    env: { ZODEZIDEZ_MCP_REGISTRY_URL: url },
    state,
    requests,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
