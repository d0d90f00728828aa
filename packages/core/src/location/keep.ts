// How a service of a location keeps that location from being released, and learns that it was given up.
import { Context, Effect } from "effect"

/**
 * For a service of a location that has work under way while no task asks for it: the location's services stay until the
 * resulting effect is run, or the location is invalidated. Does nothing for services that stand outside a map.
 */
export const Keep = Context.Reference<Effect.Effect<Effect.Effect<void>>>("@zodezidez/KeepLocationServices", {
  defaultValue: () => Effect.succeed(Effect.void),
})

/** For a service of a location: ends when the location is invalidated. Never ends for services that stand outside a map. */
export const Invalidated = Context.Reference<Effect.Effect<void>>("@zodezidez/LocationInvalidated", {
  defaultValue: () => Effect.never,
})
