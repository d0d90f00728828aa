// For tests and benches of second-generation sessions: a project whose model is the scripted one, and a session in it
// that is driven over `/api`.
import { setTimeout as sleep } from "node:timers/promises"
import type { Files } from "./folder.ts"
import type * as ModelServer from "./model-server.ts"
import type { requestsTo } from "./requests.ts"
import { project } from "./server-process.ts"

type Server = Pick<ReturnType<typeof requestsTo>, "client">

export interface Setting {
  readonly files?: Files
  /** In the first generation's form, which both read. */
  readonly config?: object
  /** The provider's package, which decides the protocol. */
  readonly npm?: string
  readonly limit?: { readonly context: number; readonly output: number }
}

export const projectFor = (model: Pick<ModelServer.ModelServer, "url">, setting: Setting = {}) => {
  const { files, config, limit, npm = "@ai-sdk/openai-compatible" } = setting
  const options = { baseURL: model.url, apiKey: "secret" }
  const local = { npm, options, models: { m: { limit } } }
  return project(model, files, { provider: { local }, ...config })
}

/** Asks until there is an answer. The test's own time limit ends the wait. */
export const until = async <A>(ask: () => A | Promise<A>): Promise<NonNullable<Exclude<A, false>>> => {
  for (;;) {
    const answer = await ask()
    if (answer) return answer as NonNullable<Exclude<A, false>>
    await sleep(10)
  }
}

/** Creates the session unless it is there. */
export const openSession = async (server: Server, directory: string, wanted?: string) => {
  const call = server.client(directory)
  const id: string = (await call("POST", "/api/session", { id: wanted, location: { directory } })).body.data.id
  const path = `/api/session/${id}`
  const get = async (rest = "") => (await call("GET", path + rest)).body.data
  const post = (rest: string, body?: object) => call("POST", path + rest, body)
  const prompt = (text: string, more: object = {}) => post("/prompt", { prompt: { text }, ...more })
  const idle = () => until(async () => !(await call("GET", "/api/session/active")).body.data[id])
  const messages = (): Promise<Array<any>> => get("/message?order=asc&limit=200")
  return {
    id,
    path,
    directory,
    call,
    get,
    post,
    prompt,
    idle,
    messages,
    /** Resolves with the last message of the drain. */
    say: async (text: string, more?: object) => {
      await prompt(text, more)
      await idle()
      return (await get("/message?limit=1"))[0]
    },
    /** The oldest request of a kind, once there is one. */
    asked: (kind: "permission" | "question") => until(async () => (await get(`/${kind}`))[0]),
  }
}

/** What the user said in a request to the model. */
export const promptsOf = ({ body }: ModelServer.ModelRequest): Array<string> =>
  body.messages.filter(({ role }: any) => role === "user").map(({ content }: any) => content)
