// What every model is told: where it works, and what day it is.
import { Clock, Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Location from "../location.ts"
import * as SystemContext from "../system-context.ts"
import * as InstructionContext from "./instructions.ts"
import * as SystemContextRegistry from "./registry.ts"

/**
 * The finished block is the value that is compared and stored, so a change in one of its lines
 * tells the whole block again. `current` is run at every load, not once when the layer is built.
 */
const environment = ({ current }: Location.Interface) =>
  SystemContext.make({
    key: SystemContext.Key.make("core/environment"),
    codec: Schema.String,
    load: Effect.map(current, ({ directory, project, vcs }) =>
      [
        "<env>",
        `  Working directory: ${directory}`,
        `  Workspace root folder: ${project.directory}`,
        `  Is directory a git repo: ${vcs?.type === "git" ? "yes" : "no"}`,
        `  Platform: ${process.platform}`,
        "</env>",
      ].join("\n"),
    ),
    baseline: (block) => `Here is some useful information about the environment you are running in:\n${block}`,
    update: (_, block) => `The environment you are running in is now:\n${block}`,
  })

/**
 * The value is the day, not the time, so a later load on the same day counts as unchanged.
 * `toDateString` uses the local time zone; in UTC, 0 ms gives "Thu Jan 01 1970".
 */
const date = SystemContext.make({
  key: SystemContext.Key.make("core/date"),
  codec: Schema.String,
  load: Effect.map(Clock.currentTimeMillis, (now) => new Date(now).toDateString()),
  baseline: (day) => `Today's date: ${day}`,
  update: (_, day) => `Today's date is now: ${day}`,
})

const make = Effect.gen(function* () {
  const registry = yield* SystemContextRegistry.Service
  const context = SystemContext.combine([environment(yield* Location.Service), date])
  // The context is put together once, but its sources still load anew at every observation. The
  // registry sorts by entry key, which places these texts before those of "core/instructions".
  yield* registry.register({ key: SystemContext.Key.make("core/builtins"), load: Effect.succeed(context) })
})

export const layer = Layer.effectDiscard(make)
export const node = makeLocationNode({
  name: "system-context-builtins",
  layer,
  deps: [Location.node, SystemContextRegistry.node, InstructionContext.node],
})
