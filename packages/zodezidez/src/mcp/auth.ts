// The store of sign-ins at MCP servers: `mcp-auth.json` in the data directory, an entry for each server name. Projects
// may call different servers by one name, so credentials are given only to the address that they were stored for.
import { join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as EffectFlock from "@zodezidez/core/util/effect-flock"
import { optional } from "@zodezidez/schema/base"
import { Context, Effect, Layer, Option, Schema, Semaphore } from "effect"
import { type Members, parse } from "../auth/credential.ts"
import { updateMembers } from "../auth/credential-file.ts"

export const Tokens = Schema.Struct({
  accessToken: Schema.String,
  refreshToken: optional(Schema.String),
  /** Seconds since the epoch, with a fraction. */
  expiresAt: optional(Schema.Finite),
  scope: optional(Schema.String),
  /** The authorization server that issued them; the refresh token goes to no other. */
  issuer: optional(Schema.String),
})
export type Tokens = typeof Tokens.Type

export const ClientInfo = Schema.Struct({
  clientId: Schema.String,
  clientSecret: optional(Schema.String),
  clientIdIssuedAt: optional(Schema.Finite),
  /** Seconds since the epoch; 0 means never. */
  clientSecretExpiresAt: optional(Schema.Finite),
  /** How the authorization server wants the client to prove itself. */
  tokenEndpointAuthMethod: optional(Schema.String),
  issuer: optional(Schema.String),
})
export type ClientInfo = typeof ClientInfo.Type

export const Entry = Schema.Struct({
  tokens: optional(Tokens),
  clientInfo: optional(ClientInfo),
  /** The server's address as configured when the credentials were stored. */
  serverUrl: optional(Schema.String),
})
export type Entry = typeof Entry.Type

/** A change that can't be written ends as a defect. */
export interface Interface {
  readonly all: () => Effect.Effect<Readonly<Record<string, Entry>>>
  readonly get: (name: string) => Effect.Effect<Entry | undefined>
  readonly getForUrl: (name: string, url: string) => Effect.Effect<Entry | undefined>
  readonly set: (name: string, entry: Entry, url?: string) => Effect.Effect<void>
  readonly remove: (name: string) => Effect.Effect<void>
  /** Replaces the whole entry when it was stored for another address. */
  readonly updateTokens: (name: string, tokens: Tokens, url: string) => Effect.Effect<void>
  /** Leaves credentials for another address alone: a registration is no sign-in that could take their place. */
  readonly updateClientInfo: (name: string, info: ClientInfo, url: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/McpAuth") {}

const file = join(Global.Path.data, "mcp-auth.json")

// Changes of this process queue here first: polling for the lock directory is for other processes.
const turn = Semaphore.makeUnsafe(1)

const decode = Schema.decodeUnknownOption(Entry)

const find = (members: Members, name: string) =>
  Object.hasOwn(members, name) ? Option.getOrUndefined(decode(members[name])) : undefined

/** What the file holds for a name and an address, with the fields that only other versions know. */
const stored = (members: Members, name: string, url: string) =>
  find(members, name)?.serverUrl === url ? (members[name] as Members) : undefined

const isForeign = (members: Members, name: string, url: string) => {
  if (!Object.hasOwn(members, name) || stored(members, name, url)) return false
  const entry = find(members, name)
  return !entry || entry.tokens !== undefined || entry.clientInfo !== undefined
}

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const flock = yield* EffectFlock.Service

  /** The file is replaced as a whole, so reading needs no lock. One that can't be read holds no credentials. */
  const read = Effect.map(
    Effect.orElseSucceed(fs.readFileString(file), () => ""),
    (text) => parse(text) ?? {},
  )

  const change = (next: (members: Members) => Members | undefined) =>
    updateMembers(file, next).pipe(
      Effect.uninterruptible,
      flock.withLock(`mcp-auth:${file}`),
      turn.withPermit,
      Effect.orDie,
    )

  return Service.of({
    all: Effect.fn("McpAuth.all")(function* () {
      const members = yield* read
      const entries = Object.keys(members).map((name) => [name, find(members, name)] as const)
      return Object.fromEntries(entries.flatMap(([name, entry]) => (entry ? [[name, entry]] : [])))
    }),
    get: Effect.fn("McpAuth.get")((name) => Effect.map(read, (members) => find(members, name))),
    getForUrl: Effect.fn("McpAuth.getForUrl")(function* (name, url) {
      const entry = find(yield* read, name)
      return entry?.serverUrl === url ? entry : undefined
    }),
    set: Effect.fn("McpAuth.set")((name, entry, url) =>
      change((members) => ({ ...members, [name]: url === undefined ? entry : { ...entry, serverUrl: url } })),
    ),
    remove: Effect.fn("McpAuth.remove")((name) =>
      change((members) => {
        const { [name]: _, ...others } = members
        return Object.hasOwn(members, name) ? others : undefined
      }),
    ),
    updateTokens: Effect.fn("McpAuth.updateTokens")((name, tokens, url) =>
      change((members) => ({ ...members, [name]: { ...stored(members, name, url), tokens, serverUrl: url } })),
    ),
    updateClientInfo: Effect.fn("McpAuth.updateClientInfo")((name, clientInfo, url) =>
      change((members) =>
        isForeign(members, name, url)
          ? undefined
          : { ...members, [name]: { ...stored(members, name, url), clientInfo, serverUrl: url } },
      ),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, EffectFlock.node] })
export const use = serviceUse(Service)
