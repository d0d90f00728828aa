// For tests of providers and their sign-ins: a catalogue whose providers are all played by one loopback service, the
// settings that lead there, and a user who works in a project.
import { chmodSync, existsSync, readFileSync } from "node:fs"
import { delimiter, join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { folder } from "./folder.ts"
import type { ServerProcess } from "./server-process.ts"

const feedModel = (id: string) => ({
  ...{ id, name: id, release_date: "2026-01-01", tool_call: true },
  cost: { input: 1, output: 2 },
  limit: { context: 200_000, output: 16_000 },
  modalities: { input: ["text"], output: ["text"] },
})

export const feedProvider = (id: string, npm: string, api: string, models: ReadonlyArray<string>) => ({
  [id]: { id, name: id, env: [], npm, api, models: Object.fromEntries(models.map((id) => [id, feedModel(id)])) },
})

export const environmentFor = (url: string, feed: object): NodeJS.ProcessEnv => {
  // The system's browser stays closed.
  const directory = folder({ "feed.json": JSON.stringify(feed), "xdg-open": "#!/bin/sh\n", open: "#!/bin/sh\n" })
  for (const opener of ["xdg-open", "open"]) chmodSync(join(directory, opener), 0o755)
  const services = ["CHATGPT_ISSUER", "CHATGPT_API", "COPILOT_LOGIN", "COPILOT_API", "XAI_ISSUER", "GITLAB"]
  const digitalOcean = ["LOGIN", "API", "INFERENCE"].map((name) => `DIGITALOCEAN_${name}`)
  return {
    ...Object.fromEntries([...services, ...digitalOcean].map((name) => [`ZODEZIDEZ_${name}_URL`, url])),
    ZODEZIDEZ_SNOWFLAKE_URL: `${url}/{account}`,
    ZODEZIDEZ_MODELS_PATH: join(directory, "feed.json"),
    PATH: `${directory}${delimiter}${process.env.PATH}`,
  }
}

export const storedCredential = (providerID: string) => {
  const file = join(Global.Path.data, "auth.json")
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8"))[providerID] : undefined
}

/** Each has a new project, which sees the credentials that are stored when it first needs a provider. */
export const user = (server: ServerProcess, config: object = {}) => {
  const settings = { formatter: false, lsp: false, snapshot: false, ...config }
  const directory = folder({ "zodezidez.json": JSON.stringify(settings), "note.txt": "A note" })
  const call = server.client(directory)

  /** Without a title, the model is asked for one. */
  const chat = async (providerID: string, modelID: string, session: object = { title: "Named" }) => {
    const { id } = await server.call(directory, "/session", session)
    /** Gives the last answer's texts, or what it failed with. */
    const say = async (text: string): Promise<string> => {
      const { info, parts } = await server.say(directory, id, text, { model: { providerID, modelID } })
      if (info.error) return `failed: ${info.error.data.message}`
      return parts.flatMap((part: any) => (part.type === "text" ? [part.text] : [])).join("|")
    }
    return { id: id as string, say }
  }

  return {
    directory,
    call,
    chat,
    authorize: (providerID: string, method = 0, inputs?: object) =>
      call("POST", `/provider/${providerID}/oauth/authorize`, { method, inputs }),
    callback: (providerID: string) => call("POST", `/provider/${providerID}/oauth/callback`, { method: 0 }),
    models: async (providerID: string): Promise<Record<string, any>> => {
      const { providers } = await server.call(directory, "/config/providers")
      return providers.find(({ id }: { id: string }) => id === providerID)?.models ?? {}
    },
  }
}
