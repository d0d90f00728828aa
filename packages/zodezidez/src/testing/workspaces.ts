// For tests and benches of remote workspaces: a control plane and the server of a workspace, each a process with data and
// a password of its own, and a plugin whose adapter leads from the one to the other.
import { execFileSync } from "node:child_process"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import * as ServerAuth from "@zodezidez/server/auth"
import { projectFor } from "./event-session.ts"
import { type Files, folder } from "./folder.ts"
import type { ModelServer } from "./model-server.ts"
import { requestsTo } from "./requests.ts"
import { startServer } from "./server-process.ts"

export const REMOTE = "wrk_remote"

/** The target is read from a file, so that the server can move. */
const plugin = (notes: string) => `
import { readFileSync, writeFileSync } from "node:fs"
export default async ({ experimental_workspace }) => {
  experimental_workspace.register("box", {
    name: "Box",
    description: "Another server",
    configure: (info) => info,
    create: (info, environment) => writeFileSync(${JSON.stringify(join(notes, "environment"))}, JSON.stringify(environment)),
    remove: () => {},
    target: () => JSON.parse(readFileSync(${JSON.stringify(join(notes, "target"))}, "utf8")),
  })
  return {}
}`

const start = async (directory: string, data: string, password: string, environment: NodeJS.ProcessEnv) => {
  const own = { XDG_DATA_HOME: data, ZODEZIDEZ_SERVER_PASSWORD: password }
  const { url, stop } = await startServer({ ...own, ...environment }, directory)
  const headers = { authorization: ServerAuth.header({ password })! }
  const { request, client } = requestsTo(url, headers)
  return { url, stop, headers, request, client, ask: client(directory) }
}

export const startPair = async (model: Pick<ModelServer, "url">, files: Files = {}) => {
  const notes = folder()
  // A server adds `$schema` to a file without one, which would be a change in every checkout.
  const config = { $schema: "https://example.com/config.json", plugin: ["./box.js"] }
  const here = projectFor(model, { files: { ...files, "box.js": plugin(notes) }, config })
  const there = folder()
  execFileSync("git", ["clone", "--quiet", here, there])
  // A project is known by its remote, if it has one.
  execFileSync("git", ["remote", "remove", "origin"], { cwd: there })

  const data = folder()
  const startRemote = () => start(there, data, "second", { ZODEZIDEZ_WORKSPACE_ID: REMOTE })
  const pointAt = (target: { readonly url: URL | string; readonly headers?: object }) =>
    writeFileSync(join(notes, "target"), JSON.stringify({ type: "remote", url: target.url, headers: target.headers }))

  const [plane, remote] = await Promise.all([
    start(here, folder(), "first", { ZODEZIDEZ_EXPERIMENTAL_WORKSPACES: "true" }),
    startRemote(),
  ])
  pointAt(remote)
  // A boot on a busy machine takes longer than a new workspace may.
  await Promise.all([plane.ask("GET", "/path"), remote.ask("GET", "/path")])
  return { here, there, notes, plane, remote, startRemote, pointAt }
}
