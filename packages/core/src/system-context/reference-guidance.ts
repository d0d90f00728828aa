// The folders outside the project that an agent may consult, as a source of the system context.
import { Context, Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Reference from "../reference.ts"
import * as SystemContext from "../system-context.ts"

export interface Interface {
  /**
   * Hands the context to the caller; nothing is registered with the system context registry here.
   */
  readonly load: () => Effect.Effect<SystemContext.SystemContext>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/ReferenceGuidance") {}

/**
 * This is the form kept in snapshots. A stored value that no longer decodes with it leads to a new
 * baseline instead of an update.
 */
const codec = Schema.Array(Schema.Struct({ name: Schema.String, path: Schema.String, description: Schema.String }))
type Described = typeof codec.Type

/** Those that a model is told of, by name: without a description it couldn't know when to look. */
export const described = (references: ReadonlyArray<Reference.Info>): Described =>
  references
    .flatMap(({ name, path, description }) => (description ? [{ name, path, description }] : []))
    .sort((a, b) => a.name.localeCompare(b.name))

/**
 * Serves both the baseline and the update. One reference gives 2 + 5 + 1 = 8 lines.
 */
export const render = (references: Described) =>
  [
    "Project references provide additional directories that can be accessed when relevant.",
    "<available_references>",
    ...references.flatMap(({ name, path, description }) => [
      "  <reference>",
      `    <name>${name}</name>`,
      `    <path>${path}</path>`,
      `    <description>${description}</description>`,
      "  </reference>",
    ]),
    "</available_references>",
  ].join("\n")

const make = Effect.gen(function* () {
  const references = yield* Reference.Service
  return Service.of({
    load: Effect.fn("ReferenceGuidance.load")(function* () {
      // `described` sorts by name, so references that are merely listed in another order do not
      // count as a change.
      const value = described(yield* references.list())
      // Without a described reference there is no source, and a model that knew some is told the
      // removal text from its snapshot.
      if (value.length === 0) return SystemContext.empty
      return SystemContext.make({
        key: SystemContext.Key.make("core/reference-guidance"),
        codec,
        load: Effect.succeed(value),
        baseline: render,
        update: (_, value) =>
          `The available project references have changed. This list supersedes the previous reference list.\n${render(value)}`,
        // Rendered together with the baseline or update and stored in the snapshot, since this
        // source no longer exists when the text is needed.
        removed: () => "Project reference guidance is no longer available. Do not use previously listed references.",
      })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Reference.node] })
