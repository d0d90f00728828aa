// Lets a scripted model make a real agent server call tools in a project of its own.
import { mkdtempSync, realpathSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { ModelServer } from "@zodezidez/agent-server/testing/model-server"
import { requestJson, type ServerAddress } from "../request.ts"

export const createProject = (model: ModelServer) => {
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "project-")))
  const provider = { local: { npm: "@ai-sdk/openai-compatible", options: { baseURL: model.url }, models: { m: {} } } }
  writeFileSync(join(directory, "zodezidez.json"), JSON.stringify({ provider, model: "local/m", permission: "allow" }))
  return directory
}

interface Message {
  readonly info: { readonly error?: unknown }
  readonly parts: ReadonlyArray<{ readonly type: string; readonly state: { output?: string; error?: string } }>
}

/** One prompt in a new chat, answered by these calls one after the other. Gives each call's output or its error. */
export const runTools = async (
  { server, model, directory }: { server: ServerAddress; model: ModelServer; directory: string },
  calls: ReadonlyArray<readonly [tool: string, input: object]>,
) => {
  const query = { directory }
  const post = (path: string, body: object) => requestJson(server, path, { method: "POST", query, body })
  const { id } = (await post("/session", { title: "A test" })) as { id: string }
  for (const [index, [tool, input]] of calls.entries()) model.reply([{ tool, input, id: `call_${index}` }])
  model.reply([{ text: "Done." }])
  const { info } = (await post(`/session/${id}/message`, { parts: [{ type: "text", text: "Go." }] })) as Message
  if (info.error) throw new Error(JSON.stringify(info.error))
  const messages = (await requestJson(server, `/session/${id}/message`, { query })) as Message[]
  const tools = messages.flatMap(({ parts }) => parts.filter(({ type }) => type === "tool"))
  return { sessionID: id, results: tools.map(({ state }) => state.output ?? `failed: ${state.error}`) }
}
