// The store of provider credentials: `auth.json` in the data directory, or what the program that started this server
// handed over in `ZODEZIDEZ_AUTH_CONTENT`.
import { join } from "node:path"
import { isDeepStrictEqual } from "node:util"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as EffectFlock from "@zodezidez/core/util/effect-flock"
import { own } from "@zodezidez/core/util/merge"
import { Context, Effect, Layer, Schema, Semaphore } from "effect"
import * as Credential from "./credential.ts"
import { updateMembers } from "./credential-file.ts"

export { Api, Info, OAuth, WellKnown } from "./credential.ts"

/** The API key for clients whose requests carry an OAuth token instead: they insist on having one. */
export const OAUTH_DUMMY_KEY = "aanwubsix-ycdok-jxycp-apj"

export class AuthError extends Schema.TaggedError<AuthError>()("AuthError", {
  message: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {}

export interface Interface {
  readonly all: () => Effect.Effect<Record<string, Credential.Info>>
  readonly get: (providerID: string) => Effect.Effect<Credential.Info | undefined>
  readonly set: (key: string, info: Credential.Info) => Effect.Effect<void, AuthError>
  /** Writes only while the stored credential is the expected one, and tells whether it was. */
  readonly replace: (key: string, expected: Credential.Info, info: Credential.Info) => Effect.Effect<boolean, AuthError>
  readonly remove: (key: string) => Effect.Effect<void, AuthError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Auth") {}

const file = join(Global.Path.data, "auth.json")

// Changes of this process queue here first: polling for the lock directory is for other processes.
const turn = Semaphore.makeUnsafe(1)

// The variable cannot change with the credentials, so this process remembers its changes. They are kept outside the
// service because a process builds it more than once.
let remembered: { readonly text: string; readonly changes: Map<string, Credential.Info | undefined> } | undefined

/** The credentials that were handed over, with the changes since. */
const handedOver = () => {
  const text = process.env.ZODEZIDEZ_AUTH_CONTENT
  const members = text ? Credential.parse(text) : undefined
  if (!text || !members) return undefined
  if (remembered?.text !== text) remembered = { text, changes: new Map() }
  return { members, changes: remembered.changes }
}

const remember = (change: Credential.Change) => {
  const changes = handedOver()?.changes
  for (const [key, info] of change) changes?.set(key, info)
}

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const flock = yield* EffectFlock.Service

  const all = Effect.fn("Auth.all")(function* () {
    const given = handedOver()
    if (given) return Credential.apply(given.members, given.changes) as Record<string, Credential.Info>
    const members = yield* FSUtil.unlessMissing(fs.readFileString(file)).pipe(
      Effect.map((text) => (text ? Credential.parse(text) : {})),
      Effect.orElseSucceed(() => undefined),
    )
    if (!members) yield* Effect.logWarning("failed to read credentials", { path: file })
    return Credential.valid(members ?? {})
  })

  /** The condition sees the credentials that count, at a moment when nobody else can change them. */
  const write = (change: Credential.Change, condition = (_stored: Credential.Members) => true) =>
    Effect.gen(function* () {
      let isWritten = false
      yield* updateMembers(file, (members) => {
        const given = handedOver()
        isWritten = condition(given ? Credential.apply(given.members, given.changes) : Credential.valid(members))
        return isWritten ? Credential.apply(members, change) : undefined
      })
      if (isWritten) remember(change)
      return isWritten
    }).pipe(
      Effect.uninterruptible,
      flock.withLock(`auth:${file}`),
      turn.withPermit,
      Effect.mapError((cause) => new AuthError({ message: "Failed to write auth data", cause })),
    )

  return Service.of({
    all,
    get: Effect.fn("Auth.get")(function* (providerID) {
      return own(yield* all(), providerID)
    }),
    set: Effect.fn("Auth.set")((key, info) => Effect.asVoid(write(Credential.setting(key, info)))),
    replace: Effect.fn("Auth.replace")((key, expected, info) =>
      write(Credential.setting(key, info), (stored) => isDeepStrictEqual(own(stored, key), expected)),
    ),
    remove: Effect.fn("Auth.remove")((key) => Effect.asVoid(write(Credential.removing(key)))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, EffectFlock.node] })
export const use = serviceUse(Service)
