// How a service of a location keeps that location from being released.
import { Context, Effect } from "effect"

/**
 * For a service of a location that has work under way while no task asks for it: the location's services stay until the
 * resulting effect is run, or the location is invalidated. Does nothing for services that stand outside a map.
 */
export const Keep = Context.Reference<Effect.Effect<Effect.Effect<void>>>("@zodezidez/KeepLocationServices", {
  defaultValue: () => Effect.succeed(Effect.void),
})
