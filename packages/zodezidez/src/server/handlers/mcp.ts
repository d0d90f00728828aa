// Answers the routes for a project's MCP servers and signing in to them.
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as MCP from "../../mcp/index.ts"
import { McpServerNotFoundError } from "../errors.ts"
import { McpApi, McpUnsupportedOAuthError } from "../groups/mcp.ts"

const notFound = (name: string) => new McpServerNotFoundError({ name, message: `MCP server not found: ${name}` })

/**
 * Gives the service's not-found failure the form that the API answers with and keeps the name. The
 * parameter's type admits that one failure only, so a task that can fail in another way has to
 * settle it before it comes here.
 */
const known = <A>(task: Effect.Effect<A, MCP.NotFoundError>) => Effect.mapError(task, ({ name }) => notFound(name))

export const mcpHandlers = HttpApiBuilder.group(
  McpApi,
  "mcp",
  Effect.fnUntraced(function* (handlers) {
    const mcp = yield* MCP.Service

    // An unknown name fails as not found before the question of OAuth is decided, so a client can
    // tell a mistyped server from one that has no sign-in.
    const requireOAuth = Effect.fnUntraced(function* (name: string) {
      if (yield* known(mcp.supportsOAuth(name))) return
      yield* Effect.fail(new McpUnsupportedOAuthError({ error: `MCP server ${name} does not support OAuth` }))
    })

    return handlers.handleAll({
      status: Effect.fn("McpHttpApi.status")(() => mcp.status()),
      add: Effect.fn("McpHttpApi.add")(function* ({ payload: { name, config } }) {
        // The service's result is cut down to its status, which is all that the client gets.
        return (yield* mcp.add(name, config)).status
      }),
      authStart: Effect.fn("McpHttpApi.authStart")(function* ({ params: { name } }) {
        yield* requireOAuth(name)
        // `client` is a live connection and not data, so it is split off here and only the rest
        // becomes the answer.
        const { client, ...started } = yield* known(mcp.startAuth(name))
        // No sign-in was needed, and nobody uses the connection that showed it.
        if (client) yield* Effect.ignore(Effect.tryPromise(() => client.close()))
        return started
      }),
      authCallback: Effect.fn("McpHttpApi.authCallback")(({ params: { name }, payload: { code } }) =>
        known(mcp.finishAuth(name, code)),
      ),
      authAuthenticate: Effect.fn("McpHttpApi.authAuthenticate")(function* ({ params: { name } }) {
        yield* requireOAuth(name)
        return yield* known(mcp.authenticate(name))
      }),
      authRemove: Effect.fn("McpHttpApi.authRemove")(function* ({ params: { name } }) {
        // `removeAuth` is not wrapped in `known`, so the name is looked up here first.
        // `Object.hasOwn` keeps an inherited key such as "toString" from passing for a server.
        if (!Object.hasOwn(yield* mcp.status(), name)) return yield* Effect.fail(notFound(name))
        yield* mcp.removeAuth(name)
        return { success: true } as const
      }),
      connect: Effect.fn("McpHttpApi.connect")(function* ({ params: { name } }) {
        yield* known(mcp.connect(name))
        return true
      }),
      disconnect: Effect.fn("McpHttpApi.disconnect")(function* ({ params: { name } }) {
        yield* known(mcp.disconnect(name))
        return true
      }),
    })
  }),
)
