// The account client and its channels on a test shell, against the personal service or a service that the test plays.
import { once } from "node:events"
import { mkdtempSync } from "node:fs"
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { onTestFinished } from "vitest"
import { startAccount } from "../app/account.ts"
import { accountHandlers } from "../ipc/handlers/account.ts"
import { registerIpc } from "../ipc/register.ts"
import { createTestShell, type TestShell } from "./shell.ts"

export const newShell = () => createTestShell({ userData: mkdtempSync(join(tmpdir(), "account-")) })

/** One run of the app. `before` is the shell of an earlier run, whose files and secrets this one finds. */
export const startAccountHost = async (env: NodeJS.ProcessEnv = {}, before: TestShell = newShell()) => {
  const shell = { ...createTestShell({ userData: before.app.paths.userData }), secrets: before.secrets }
  const printed: string[] = []
  const stopped: string[] = []
  const { account, stopService } = await startAccount(shell, env, (line) => printed.push(line))
  registerIpc(shell, [
    accountHandlers({
      account,
      localServer: { stopServer: async () => void stopped.push("local") },
      sshOverview: { clearAll() {} },
      sshWorkspaces: { stop: async () => void stopped.push("ssh") },
    }),
  ])
  onTestFinished(async () => {
    account.stopVeltoSignIn()
    account.inbox.stop()
    await stopService()
  })
  const page = shell.openPage()

  /** Answers the address that the browser was sent to. */
  const beginSignIn = async () => {
    await page.request("auth:sign-in")
    return shell.seen.openedUrls.at(-1)!
  }
  return { shell, stored: before.seen.secrets, account, page, printed, stopped, beginSignIn }
}

/** The address that a service would send the browser back to. */
export const callbackOf = (signInUrl: string, query: Record<string, string>) => {
  const asked = new URL(signInUrl).searchParams
  return `${asked.get("redirect_uri")}?${new URLSearchParams({ state: asked.get("state")!, ...query })}`
}

export interface ServiceRequest {
  readonly method: string
  readonly path: string
  readonly headers: IncomingHttpHeaders
  readonly body: string
}

/** A number is a bare status, anything else a JSON body. */
type Play = (request: ServiceRequest, response: ServerResponse) => unknown

/** An outside account service. A test sets `routes` by path; one that answers nothing has the response to itself. */
export const playService = async (routes: Record<string, Play>) => {
  const requests: ServiceRequest[] = []
  const server = createServer(async (incoming, response) => {
    const { method = "", url = "", headers } = incoming
    const request = { method, path: url.split("?")[0]!, headers, body: await text(incoming) }
    requests.push(request)
    const answer = await (routes[request.path] ?? (() => 404))(request, response)
    if (typeof answer === "number") response.writeHead(answer).end()
    else if (answer !== undefined) response.end(JSON.stringify(answer))
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  onTestFinished(() => server.close().closeAllConnections())
  const asked = (path: string) => requests.filter((request) => request.path === path)
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, routes, asked }
}
