// Tools that every location of the process offers, beneath its own.
import { Context, Effect, Layer, type Scope } from "effect"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as State from "../state.ts"
import * as Tool from "./tool.ts"

/** Its identity tells two registrations of one tool apart. */
export interface Registration {
  readonly tool: Tool.Tool
}

/** Adds tools by their names for as long as the caller's scope lives. One invalid name refuses them all. */
export type Register = (
  tools: Readonly<Record<string, Tool.Tool>>,
) => Effect.Effect<void, Tool.RegistrationError, Scope.Scope>

export interface Interface {
  readonly register: Register
  readonly entries: () => ReadonlyMap<string, Registration>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ApplicationTools") {}

export const toRegistrations = (tools: Readonly<Record<string, Tool.Tool>>) =>
  Effect.forEach(Object.entries(tools), ([name, tool]) =>
    Effect.as(Tool.validateName(name), [name, { tool } as Registration] as const),
  )

const make = Effect.sync(() => {
  type Entries = Map<string, Registration>
  const store = State.create<Entries, Entries>({ initial: () => new Map(), draft: (entries) => entries })

  return Service.of({
    register: Effect.fn("ApplicationTools.register")(function* (tools) {
      const added = yield* toRegistrations(tools)
      if (added.length === 0) return
      yield* store.transform((entries) => {
        for (const [name, registration] of added) entries.set(name, registration)
      })
    }),
    entries: store.get,
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [] })
