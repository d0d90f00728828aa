// Where the variables come from that a new terminal gets besides those of its request.
import { Context, Effect, Layer } from "effect"

export interface Interface {
  readonly get: (place: { readonly directory: string; readonly cwd: string }) => Effect.Effect<Record<string, string>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ServerPtyEnvironment") {}

/** Adds none. */
export const layer = Layer.succeed(Service, { get: () => Effect.succeed({}) })
