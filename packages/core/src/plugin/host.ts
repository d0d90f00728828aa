// All that a plugin gets to work with: the registries of its location. Plugins of users are plain JavaScript, so what
// they hand in is checked here, before it can spoil a registry for everybody.
import { Effect, Schema, type Scope } from "effect"
import * as Agent from "../agent.ts"
import * as AISDK from "../aisdk.ts"
import * as Catalog from "../catalog.ts"
import * as Command from "../command.ts"
import * as Integration from "../integration.ts"
import * as Reference from "../reference.ts"
import * as Skill from "../skill.ts"
import type * as State from "../state.ts"
import { toImplementation } from "./integration-method.ts"

/** What it registers lasts as long as its scope. */
export type Load<R = never> = (host: Host) => Effect.Effect<unknown, unknown, Scope.Scope | R>

export interface Plugin<R = never> {
  readonly id: string
  readonly effect: Load<R>
}

export type Facility<Draft> = Pick<State.Registry<Draft>, "transform" | "reload">

export interface Host {
  /** Those of the plugin's entry in the configuration. */
  readonly options: Readonly<Record<string, unknown>>
  readonly agent: Facility<Agent.Draft>
  readonly aisdk: AISDK.Interface["hook"]
  readonly catalog: Facility<Catalog.Draft>
  readonly command: Facility<Command.Draft>
  readonly integration: Facility<Integration.Draft> & {
    readonly connection: Pick<Integration.Interface["connection"], "active" | "resolve">
  }
  readonly plugin: {
    readonly add: (plugin: Plugin) => Effect.Effect<void, unknown>
    readonly remove: (id: string) => Effect.Effect<void>
  }
  readonly reference: Facility<Reference.Draft>
  readonly skill: Facility<Skill.Draft>
}

const facility = <Draft>(registry: Facility<Draft>, guard = (draft: Draft) => draft): Facility<Draft> => ({
  reload: registry.reload,
  transform: (update) => registry.transform((draft) => update(guard(draft))),
})

/** The plugin gets an event of its own, of which one field is taken back. */
const hook =
  <Event extends object>(register: AISDK.Hook<Event>, field: keyof Event): AISDK.Hook<Event> =>
  (callback) =>
    register(
      Effect.fnUntraced(function* (event) {
        const copy = { ...event }
        yield* AISDK.call(callback, copy)
        event[field] = copy[field]
      }),
    )

/** Throws for a value of another form. */
const checked = <A>(schema: Schema.Codec<A, unknown>, value: A) =>
  Schema.decodeUnknownSync(Schema.toType(schema))(value)

const guardIntegrations = (draft: Integration.Draft): Integration.Draft => ({
  ...draft,
  method: {
    list: draft.method.list,
    update: (input) => {
      const implementation = toImplementation(input)
      checked(Integration.Method, implementation.method)
      draft.method.update(implementation)
    },
    remove: (id, method) => draft.method.remove(id, checked(Integration.Method, method)),
  },
})

export const make = Effect.fn("PluginHost.make")(function* (plugin: Host["plugin"]) {
  const integration = yield* Integration.Service
  const { active, resolve } = integration.connection
  const { sdk, language } = (yield* AISDK.Service).hook
  return {
    options: Object.freeze({}),
    agent: facility(yield* Agent.Service),
    aisdk: { sdk: hook(sdk, "sdk"), language: hook(language, "language") },
    catalog: facility(yield* Catalog.Service),
    command: facility(yield* Command.Service),
    integration: { ...facility(integration, guardIntegrations), connection: { active, resolve } },
    plugin,
    reference: facility(yield* Reference.Service, (draft) => ({
      ...draft,
      add: (alias, source) => draft.add(alias, checked(Reference.Source, source)),
    })),
    skill: facility(yield* Skill.Service, (draft) => ({
      ...draft,
      source: (source) => draft.source(checked(Skill.Source, source)),
    })),
  } satisfies Host
})
