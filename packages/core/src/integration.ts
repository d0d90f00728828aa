// The outside services that a user can connect, such as model providers. Plugins say which there are and how to sign in;
// stored credentials and the environment say which are connected.
import type * as Connection from "@zodezidez/schema/connection"
import {
  type Attempt,
  Event as Events,
  type ID,
  type Info,
  type Inputs,
  type MethodID,
} from "@zodezidez/schema/integration"
import { Clock, Context, Effect, Layer } from "effect"
import * as Credential from "./credential.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Attempts from "./integration/attempts.ts"
import { type Draft, draft, type Entry, type Value } from "./integration/draft.ts"
import { type AuthorizationError, authorizing } from "./integration/errors.ts"
import * as State from "./state.ts"

export * from "@zodezidez/schema/integration"
export type { Authorization, Draft, Implementation, OAuthImplementation } from "./integration/draft.ts"
export { AuthorizationError, CodeRequiredError } from "./integration/errors.ts"

interface Connect {
  readonly integrationID: ID
  readonly label?: string | undefined
}

export interface Interface extends State.Registry<Draft> {
  readonly get: (id: ID) => Effect.Effect<Info | undefined>
  /** By name. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  /** To connect by a method that the integration does not have is a defect. */
  readonly connection: {
    /** The one to use: a stored credential, else the first variable that is set. */
    readonly active: (id: ID) => Effect.Effect<Connection.Info | undefined>
    /** Its secret. OAuth tokens that are about to expire are refreshed first. */
    readonly resolve: (connection: Connection.Info) => Effect.Effect<Credential.Value | undefined, AuthorizationError>
    readonly key: (input: Connect & { readonly key: string }) => Effect.Effect<void>
    readonly oauth: (
      input: Connect & { readonly methodID: MethodID; readonly inputs: Inputs },
    ) => Effect.Effect<Attempt, AuthorizationError>
    readonly update: (id: Credential.ID, changes: Credential.Changes) => Effect.Effect<void>
    readonly remove: (id: Credential.ID) => Effect.Effect<void>
  }
  readonly attempt: Attempts.Interface
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Integration") {}

/** Tokens that expire within this many milliseconds are refreshed. */
const refreshMargin = 300_000

/**
 * The order is the precedence, since `active` takes the first element: stored credentials from
 * last to first, then the variables in the order in which the methods name them. A variable set to
 * an empty string counts as unset. Without an entry the stored credentials are still returned.
 */
const connections = (entry: Entry | undefined, stored: ReadonlyArray<Credential.Info>): Array<Connection.Info> => {
  const variables = entry?.methods.flatMap((method) => (method.type === "env" ? method.names : [])) ?? []
  return [
    ...stored.toReversed().map(({ id, label }) => ({ type: "credential", id, label }) as const),
    ...variables.filter((name) => process.env[name]).map((name) => ({ type: "env", name }) as const),
  ]
}

/**
 * `stored` is left out for an integration that has no group of credentials in `list`. Variables
 * alone may then make up its connections.
 */
const project = (entry: Entry, stored: ReadonlyArray<Credential.Info> = []): Info => ({
  id: entry.ref.id,
  name: entry.ref.name,
  methods: entry.methods,
  connections: connections(entry, stored),
})

const make = Effect.gen(function* () {
  const credentials = yield* Credential.Service
  const events = yield* Event.Service
  const attempts = yield* Attempts.make
  const store = State.create<Value, Draft>({
    initial: () => new Map(),
    draft,
    finalize: () => events.publish(Events.Updated, {}),
  })
  const entryOf = (id: ID) => Effect.map(store.read, (entries) => entries.get(id))

  // The id is undefined when a change concerned a credential that was not found. Listeners then
  // get just the general event, as there is no integration to name.
  const announce = Effect.fnUntraced(function* (integrationID: ID | undefined) {
    if (integrationID) yield* events.publish(Events.ConnectionUpdated, { integrationID })
    yield* events.publish(Events.Updated, {})
  })

  // An interrupt between the two steps would leave a credential stored that nobody was told about.
  // Sign-ins come through here as well, as the `store` of their attempt.
  const connect = (input: Credential.CreateInput) =>
    Effect.uninterruptible(Effect.andThen(credentials.create(input), announce(input.integrationID)))

  const change = Effect.fnUntraced(function* (id: Credential.ID, write: Effect.Effect<void>) {
    // Looked up before the write: after a removal there would be no record left to tell which
    // integration it belonged to.
    const known = yield* credentials.get(id)
    yield* write
    yield* announce(known?.integrationID)
  }, Effect.uninterruptible)

  /** A refresh token may be good for one use only: it is read under the lock, and what it bought is always stored. */
  const fresh = Effect.fnUntraced(function* (id: Credential.ID, entries: Value) {
    const stored = yield* credentials.get(id)
    // A key has nothing to refresh, and a credential that has been removed in the meantime gives
    // undefined.
    if (stored?.value.type !== "oauth") return stored?.value
    const { value, integrationID } = stored
    // The tokens name the method that issued them, and that method alone can renew them. It may be
    // missing if no plugin registers it at present.
    const refresh = entries.get(integrationID)?.implementations.get(value.methodID)?.refresh
    // At clock time 1,000,000, tokens that expire at 1,300,001 are returned as they are, and those
    // that expire at 1,300,000 are renewed. A caller that waited for the lock finds the new expiry
    // here and stops. Without a `refresh` the tokens are returned even when they have expired.
    if (!refresh || value.expires > (yield* Clock.currentTimeMillis) + refreshMargin) return value
    const renewed = authorizing(() => refresh(value))
    // The refresh itself is shielded too, not just the write, since the old token may be spent by
    // the time an interrupt comes. If it fails, the stored value stays as it was. No event is
    // published, because the id and label that a connection shows do not change.
    return yield* Effect.uninterruptible(Effect.tap(renewed, (value) => credentials.update(id, { value })))
  })

  return Service.of({
    ...State.registry(store),
    get: Effect.fn("Integration.get")(function* (id) {
      const entry = yield* entryOf(id)
      // An id that is not registered gives undefined even if credentials are stored for it,
      // whereas `active` still finds those.
      return entry && project(entry, yield* credentials.list(id))
    }),
    list: Effect.fn("Integration.list")(function* () {
      const entries = yield* store.read
      // One read serves all integrations. Grouping keeps the order of the credentials, on which
      // the precedence in `connections` depends.
      const stored = Map.groupBy(yield* credentials.all(), ({ integrationID }) => integrationID)
      return Array.from(entries, ([id, entry]) => project(entry, stored.get(id))).sort((a, b) =>
        a.name.localeCompare(b.name),
      )
    }),
    connection: {
      active: Effect.fn("Integration.connection.active")(function* (id) {
        return connections(yield* entryOf(id), yield* credentials.list(id))[0]
      }),
      resolve: Effect.fn("Integration.connection.resolve")(function* (connection) {
        if (connection.type === "credential") {
          // The registry is read before the lock is taken, the credential after. What may have
          // changed during the wait is the tokens, so they have to be read inside.
          return yield* credentials.exclusively(connection.id)(fresh(connection.id, yield* store.read))
        }
        // Read again on each call: a variable that was unset after the connection was listed gives
        // undefined.
        const key = process.env[connection.name]
        return key ? ({ type: "key", key } as const) : undefined
      }),
      key: Effect.fn("Integration.connection.key")(function* ({ integrationID, key, label }) {
        const entry = yield* entryOf(integrationID)
        if (!entry?.methods.some(({ type }) => type === "key")) {
          return yield* Effect.die(new Error(`Key method not found: ${integrationID}`))
        }
        yield* connect({ integrationID, label, value: { type: "key", key } })
      }),
      oauth: Effect.fn("Integration.connection.oauth")(function* ({ integrationID, methodID, inputs, label }) {
        // Looks among the implementations and not the methods, since it takes code to run a
        // sign-in.
        const method = (yield* entryOf(integrationID))?.implementations.get(methodID)
        if (!method) return yield* Effect.die(new Error(`OAuth method not found: ${integrationID}/${methodID}`))
        // Returns as soon as the sign-in has begun; the second function runs later, once there are
        // tokens. It holds on to this method, so a change to the registry does not affect an
        // attempt under way. The caller's label wins over the one derived from the tokens.
        return yield* attempts.start(
          () => method.authorize(inputs),
          (value) => connect({ integrationID, label: label ?? method.label?.(value), value }),
        )
      }),
      update: Effect.fn("Integration.connection.update")((id, changes) => change(id, credentials.update(id, changes))),
      remove: Effect.fn("Integration.connection.remove")((id) => change(id, credentials.remove(id))),
    },
    attempt: attempts.operations,
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Credential.node, Event.node] })
