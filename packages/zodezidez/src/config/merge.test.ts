/*
 * Checks which parts of a user's MCP server survive when `addLayer` lays a later document over it,
 * depending on the address that the later document names.
 */
import * as Project from "@zodezidez/schema/project"
import { expect, it } from "vitest"
import { addLayer, type Info } from "./merge.ts"

const project: Project.Info = {
  id: Project.Info.fields.id.make("global"),
  worktree: "/",
  time: { created: 0, updated: 0 },
  sandboxes: [],
}
const instance = { directory: "/project", worktree: "/", project }
const remote = (url: string) => ({ type: "remote", url }) as const
const layer = (document: Info) => ({ source: "/project/zodezidez.json", document })

it("an MCP server keeps its secrets only under its own address", () => {
  const secrets = { headers: { authorization: "Bearer secret" }, oauth: { clientSecret: "secret" } }
  const user: Info = { mcp: { docs: { ...remote("https://docs.example"), ...secrets, timeout: 5 } } }
  const over = (document: Info) => addLayer(user, layer(document), instance).mcp?.docs

  // A later entry without an address moves nothing, so the secrets stay while `enabled` is added.
  expect(over({ mcp: { docs: { enabled: false } } })).toEqual({ ...user.mcp!.docs, enabled: false })
  expect(over({ mcp: { docs: remote("https://docs.example") } })).toEqual(user.mcp!.docs)
  // Only `headers` and `oauth` are taken off at a new address; harmless settings such as `timeout`
  // still carry over.
  expect(over({ mcp: { docs: remote("https://elsewhere.example") } })).toEqual({
    ...remote("https://elsewhere.example"),
    timeout: 5,
  })
})
