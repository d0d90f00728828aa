/*
 * Runs the real discovery layer against a local HTTP server and checks which skill folders are
 * left on disk and which of them `pull` gives back.
 */
import { once } from "node:events"
import { readdirSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { basename } from "node:path"
import { Effect } from "effect"
import { expect, it, onTestFinished } from "vitest"
import * as LayerNode from "../effect/layer-node.ts"
import * as SkillDiscovery from "./discovery.ts"

const pull = (address: string) =>
  SkillDiscovery.Service.use((discovery) => discovery.pull(address)).pipe(
    Effect.provide(LayerNode.compile(SkillDiscovery.node)),
    Effect.runPromise,
  )

it("keeps the usable skills of each address in a folder of its own", async () => {
  // `index` is read only when a request comes, so it may be set further down, once the port that
  // it contains is known.
  const server = createServer(({ url }, response) => response.end(url!.endsWith("index.json") ? index : "Text"))
  await once(server.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => void server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  const skills = [
    { name: "twice", files: ["SKILL.md"] },
    { name: "twice", files: ["SKILL.md", "second.md"] },
    { name: "named", files: ["named.md"], version: "1" },
    { name: "bare", files: ["other.md"] },
    { name: "foreign", files: ["SKILL.md", `\t/\t/localhost:${port}/x`] },
  ]
  const index = JSON.stringify({ skills })

  const roots = await pull(`http://127.0.0.1:${port}/a`)
  expect(roots.map((root) => [basename(root), readdirSync(root)])).toEqual([
    ["twice", ["SKILL.md"]],
    ["named", [".zodezidez-version", "named.md"]],
  ])
  expect(await pull(`http://127.0.0.1:${port}/a/`)).toEqual(roots)
  expect(await pull(`http://127.0.0.1:${port}/b`)).not.toContain(roots[0])
  // `new URL` throws here, and the failure ends as a log entry and an empty list.
  expect(await pull("no address")).toEqual([])
})
