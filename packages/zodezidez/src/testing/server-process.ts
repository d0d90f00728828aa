// For tests and benches that kill the server or weigh it: the server as a process of its own, and a project whose model
// is the scripted one.
import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { isStep, isTitle } from "./chat.ts"
import { type Files, folder } from "./folder.ts"
import * as ModelServer from "./model-server.ts"
import { requestsTo } from "./requests.ts"

/** A model that names chats by itself. `script` gives the steps of the next turn; an answer in words ends it. */
export const startModel = async () => {
  const models = await ModelServer.start({
    intercept: (request, response) => {
      if (!isTitle(request)) return false
      void ModelServer.stream(response, "m", [{ text: "A chat" }], { prompt_tokens: 1, completion_tokens: 1 })
      return true
    },
  })
  const script = (...steps: ReadonlyArray<ReadonlyArray<ModelServer.Step>>) => {
    for (const step of steps) models.reply(step, { matches: isStep })
  }
  return { ...models, script }
}

/** A repository with these files committed. */
export const project = ({ url }: Pick<ModelServer.ModelServer, "url">, files: Files = {}, config: object = {}) => {
  const provider = { local: { options: { baseURL: url, apiKey: "secret" }, models: { m: {} } } }
  const settings = { model: "local/m", provider, formatter: false, lsp: false, ...config }
  const directory = folder({ ...files, "zodezidez.json": JSON.stringify(settings) })
  const git = (...args: ReadonlyArray<string>) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@example.com", "-c", "gc.auto=0", ...args], {
      cwd: directory,
    })
  git("init", "--quiet")
  git("add", "--all")
  git("commit", "--quiet", "--message", directory)
  return directory
}

export const startServer = async (environment: NodeJS.ProcessEnv = {}, cwd?: string) => {
  const child = spawn(process.execPath, [join(import.meta.dirname, "../main.ts")], {
    cwd,
    env: { ...process.env, ...environment },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const exited = once(child, "exit")
  const early = exited.then(() => Promise.reject(new Error("The server has not started")))
  const [address] = await Promise.race([once(child.stdout, "data"), early])
  const base = new URL(`${address}`.trim())

  /** Asks on behalf of a project: a POST with a body, else a GET. Rejects unless the server agrees. */
  const call = async (directory: string, path: string, body?: object) => {
    const url = new URL(`${path}?${new URLSearchParams({ directory })}`, base)
    const headers = { "content-type": "application/json" }
    const response = await fetch(url, body && { method: "POST", headers, body: JSON.stringify(body) })
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`)
    return response.json() as Promise<any>
  }
  return {
    ...requestsTo(base),
    url: base,
    pid: child.pid!,
    call,
    /** Resolves with the last answer of the turn. */
    say: (directory: string, sessionID: string, text: string, more: object = {}) =>
      call(directory, `/session/${sessionID}/message`, { parts: [{ type: "text", text }], ...more }),
    /** Resolves with the exit code. */
    stop: async (signal: NodeJS.Signals = "SIGTERM") => {
      child.kill(signal)
      return (await exited)[0] as number | null
    },
  }
}

export type ServerProcess = Awaited<ReturnType<typeof startServer>>
