// What plugins get to know of the HTTP server. The server needs the plugin host, not the other way round, so it makes
// itself known here when it is loaded.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { Call, Client } from "@zodezidez-ai/plugin"
import { Context, Layer } from "effect"

export interface ClientOptions {
  readonly baseUrl: string
  /** The project directory that every request names. */
  readonly directory: string
  readonly headers?: Readonly<Record<string, string>>
  readonly fetch?: (request: Request) => Promise<Response>
}

export interface Interface {
  /** Where the server listens; nothing while it doesn't. */
  readonly url: () => URL | undefined
  /** What proves to the server that a request is its own. */
  readonly headers: () => Readonly<Record<string, string>> | undefined
  /** Hands a request to the server without a connection. */
  readonly fetch: (request: Request) => Promise<Response>
  readonly createClient: (options: ClientOptions) => Client
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/PluginServerAccess") {}

const refuse = async ({ throwOnError }: Call = {}) => {
  const error = new Error("This process has no server to call")
  if (throwOnError) throw error
  return { error }
}

/** Has every method, in every group. `then` is none, or awaiting the client would never end. */
const refusing: unknown = new Proxy(refuse, {
  get: (_, name) => (typeof name === "string" && name !== "then" ? refusing : undefined),
})

let server: Interface = {
  url: () => undefined,
  headers: () => undefined,
  fetch: async () => Response.error(),
  createClient: () => refusing as Client,
}

/** From now on the clients of plugins call this server. In a process without one, every call fails. */
export const register = (access: Interface) => {
  server = access
}

export const layer = Layer.succeed(Service, {
  url: () => server.url(),
  headers: () => server.headers(),
  fetch: (request) => server.fetch(request),
  createClient: (options) => server.createClient(options),
})
export const node = LayerNode.make({ service: Service, layer, deps: [] })
