// What plugins get to know of the HTTP server. The server needs the plugin host, not the other way round, so the
// application that has a server puts its own layer in this node's place.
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

const refuse = async ({ throwOnError }: Call) => {
  const error = new Error("This process has no server to call")
  if (throwOnError) throw error
  return { error }
}

/** For services that run without a server: every call of a plugin's client fails. */
export const layer = Layer.succeed(Service, {
  url: () => undefined,
  headers: () => undefined,
  fetch: async () => Response.error(),
  createClient: () => ({ auth: { set: refuse }, session: { get: refuse, message: refuse } }),
})
export const node = LayerNode.make({ service: Service, layer, deps: [] })
