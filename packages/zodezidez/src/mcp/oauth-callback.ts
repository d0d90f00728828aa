// Receives the browser at the end of a sign-in: one server on the loopback address for the whole process, which runs
// while sign-ins wait for their authorization code.
import { once } from "node:events"
import { createServer, type Server, type ServerResponse } from "node:http"
import { connect } from "node:net"
import * as OauthCallbackPage from "@zodezidez/core/oauth/callback-page"
import { Effect, Semaphore } from "effect"

export const OAUTH_CALLBACK_HOST = "127.0.0.1"
export const OAUTH_CALLBACK_PORT = 19876
export const OAUTH_CALLBACK_PATH = "/mcp/oauth/callback"
export const CALLBACK_TIMEOUT_MS = 300_000

interface Address {
  readonly port: number
  readonly path: string
}

interface Waiting {
  /** Whose sign-in it is. */
  readonly signIn: string
  readonly finish: (result: Effect.Effect<string, Error>) => void
}

let current: (Address & { readonly server: Server }) | undefined

/** The sign-ins that wait, by the OAuth state that their redirect will carry. */
const waiting = new Map<string, Waiting>()

const defaults: Address = { port: OAUTH_CALLBACK_PORT, path: OAUTH_CALLBACK_PATH }

export const parseRedirectUri = (redirectUri?: string): Address => {
  if (!redirectUri || !URL.canParse(redirectUri)) return defaults
  const { port, protocol, pathname } = new URL(redirectUri)
  return { port: Number(port) || (protocol === "https:" ? 443 : 80), path: pathname || OAUTH_CALLBACK_PATH }
}

/** Whether a program listens on the port. */
export const isPortInUse = (port = OAUTH_CALLBACK_PORT) =>
  Effect.callback<boolean>((resume) => {
    const socket = connect({ port, host: OAUTH_CALLBACK_HOST })
    const answer = (inUse: boolean) => {
      socket.destroy()
      resume(Effect.succeed(inUse))
    }
    socket.once("connect", () => answer(true)).once("error", () => answer(false))
  })

export const isRunning = () => current !== undefined

/** Lets go of the port. Answers that are on their way still arrive. */
export const stopWhenIdle = () => {
  if (waiting.size > 0) return
  current?.server.close()
  current = undefined
}

const fail = (state: string, message: string) => waiting.get(state)?.finish(Effect.fail(new Error(message)))

export const stop = Effect.promise(async () => {
  const server = current?.server
  current = undefined
  if (server) {
    const closed = once(server, "close")
    server.close()
    server.closeAllConnections()
    await closed
  }
  for (const state of [...waiting.keys()]) fail(state, "OAuth callback server stopped")
})

const page = (response: ServerResponse, status: number, html: string) => {
  response.writeHead(status, { "Content-Type": "text/html; charset=utf-8", Connection: "close" }).end(html)
}

const refuse = (response: ServerResponse, detail: string, status = 400) =>
  page(response, status, OauthCallbackPage.error(detail, { provider: "MCP" }))

const answer = (target: string, path: string, response: ServerResponse) => {
  const url = URL.parse(target, `http://${OAUTH_CALLBACK_HOST}`)
  if (url?.pathname !== path) return void response.writeHead(404, { Connection: "close" }).end("Not found")

  const { searchParams } = url
  const state = searchParams.get("state")
  if (!state) return refuse(response, "Missing required state parameter - potential CSRF attack")
  const error = searchParams.get("error")
  if (error) {
    const message = searchParams.get("error_description") || error
    fail(state, message)
    refuse(response, message, 200)
    return stopWhenIdle()
  }
  const code = searchParams.get("code")
  if (!code) return refuse(response, "No authorization code provided")
  const signIn = waiting.get(state)
  if (!signIn) return refuse(response, "Invalid or expired state parameter - potential CSRF attack")
  signIn.finish(Effect.succeed(code))
  page(response, 200, OauthCallbackPage.success({ provider: "MCP" }))
  stopWhenIdle()
}

const listen = ({ port, path }: Address) =>
  Effect.callback<void, Error>((resume) => {
    const server = createServer((request, response) => answer(request.url ?? "/", path, response))
    // Stays for good: a later error without a listener would end this process.
    server.on("error", (error) => resume(Effect.fail(error)))
    server.listen(port, OAUTH_CALLBACK_HOST, () => {
      current = { port, path, server }
      resume(Effect.void)
    })
  })

const listenAt = Effect.fnUntraced(function* (address: Address) {
  if (current?.port === address.port && current.path === address.path) return
  if (current) yield* stop
  if (yield* isPortInUse(address.port)) {
    return yield* Effect.fail(
      new Error(`Port ${address.port} is in use by another program, so the sign-in can't return to ZodezIdez`),
    )
  }
  yield* listen(address)
})

const starting = Semaphore.makeUnsafe(1)

/** Listens where the redirect URI leads. Fails when that port can't be had. */
export const ensureRunning = Effect.fn("McpOAuthCallback.ensureRunning")((redirectUri?: string) =>
  starting.withPermit(listenAt(parseRedirectUri(redirectUri))),
)

/** Waits for the code of a sign-in. Whoever gives up waiting takes the sign-in back. */
export const waitForCallback = (state: string, signIn: string) =>
  Effect.callback<string, Error>((resume) => {
    const forget = () => {
      clearTimeout(timer)
      waiting.delete(state)
    }
    const finish: Waiting["finish"] = (result) => {
      forget()
      resume(result)
    }
    const timer = setTimeout(() => {
      fail(state, "OAuth callback timeout - authorization took too long")
      stopWhenIdle()
    }, CALLBACK_TIMEOUT_MS)
    waiting.set(state, { signIn, finish })
    return Effect.sync(() => {
      forget()
      stopWhenIdle()
    })
  })

export const cancelPending = (signIn: string) => {
  for (const [state, each] of [...waiting]) {
    if (each.signIn === signIn) fail(state, "Authorization cancelled")
  }
  stopWhenIdle()
}
