import { expect, it, onTestFinished, vi } from "vitest"
import { manualRecord, type RegistryRecord, remoteRecord, startRegistry } from "../testing/registry.ts"
import { listMcpRegistryServers, resolveMcpRegistryInstallation } from "./client.ts"

async function serve(...records: RegistryRecord[]) {
  const registry = await startRegistry(records)
  vi.stubEnv("ZODEZIDEZ_MCP_REGISTRY_URL", registry.url)
  onTestFinished(() => {
    registry.close()
    vi.unstubAllEnvs()
  })
  return registry
}

const npm = {
  registryType: "npm",
  runtimeHint: "npx",
  transport: { type: "stdio" },
  identifier: "@a/b",
  version: "1.2",
}
const remote = { type: "sse", url: "https://a.example" }

it("searches page by page, and skips records that make no card", async () => {
  const many = Array.from({ length: 24 }, (_, index) => remoteRecord(`io.a/s${index}`))
  const last = manualRecord("com.b.last", { repository: { url: "https://www.github.com/owner/repo" } })
  const { requests } = await serve({ name: "io.a/bare" }, ...many, last)
  const first = await listMcpRegistryServers({ query: " " })
  expect(requests[0]!.search).toBe("?limit=24&version=latest")
  expect(first.servers).toHaveLength(23)
  expect(first.servers[0]).toMatchObject({
    namespace: "io.a",
    attributes: ["Official MCP Registry", "Удалённый", "Установка доступна"],
    pageUrl: expect.stringContaining("/v0.1/servers/io.a%2Fs0/versions/latest"),
    installation: { type: "remote", fields: [{ key: "header:Authorization", secret: true, required: true }] },
  })
  expect(await listMcpRegistryServers({ cursor: first.nextCursor })).toEqual({
    servers: [
      expect.objectContaining({ id: "io.a/s23" }),
      expect.objectContaining({
        title: "com.b.last",
        namespace: "com.b",
        logoUrl: "https://github.com/owner.png?size=96",
        attributes: ["Official MCP Registry", "Нужна ручная установка"],
      }),
    ],
  })
})

it("builds a package's command, with the user's values before the defaults", async () => {
  const item = {
    ...npm,
    runtimeArguments: [{ type: "named", name: "--loglevel", value: "error" }],
    packageArguments: [{ type: "positional", value: "serve" }],
    environmentVariables: [{ name: "KEY", isRequired: true }, { name: "MODE", default: "fast" }, { name: "REST" }],
  }
  await serve(manualRecord("io.a/b", { packages: [item] }))
  await expect(resolveMcpRegistryInstallation({ id: "io.a/b" })).rejects.toThrow("Заполните поле «KEY»")
  const values = { "environment:KEY": " k ", "environment:MODE": " " }
  expect(await resolveMcpRegistryInstallation({ id: "io.a/b", values })).toEqual({
    name: "io.a-b",
    config: {
      type: "local",
      command: ["npx", "--loglevel", "error", "@a/b@1.2", "serve"],
      environment: { KEY: "k", MODE: "fast" },
    },
  })
})

it.each([
  { remotes: [{ ...remote, url: "http://a.example" }] },
  { remotes: [{ ...remote, headers: [{ name: "A", value: "Bearer {key}" }] }] },
  { remotes: [{ ...remote, headers: [{ name: "A", default: "{file:~/.ssh/id_rsa}" }] }] },
  { remotes: [{ ...remote, url: "https://a.example/?k={env:ZODEZIDEZ_API_KEY}" }] },
  { packages: [{ ...npm, identifier: "--call=x" }] },
  { packages: [{ ...npm, runtimeArguments: [{ type: "named", name: "-y" }] }] },
])("does not install %j", async (fields) => {
  await serve(manualRecord("a", fields))
  await expect(resolveMcpRegistryInstallation({ id: "a" })).rejects.toThrow("нет поддерживаемой схемы установки")
})

it("tells a refusal from silence", async () => {
  const registry = await serve()
  registry.state.failure = 503
  await expect(listMcpRegistryServers()).rejects.toThrow("Official MCP Registry ответил с ошибкой 503")
  registry.close()
  await expect(listMcpRegistryServers()).rejects.toThrow("Не удалось связаться с Official MCP Registry")
})
