// The credentials that people give for model providers and configuration sources, and the rules by which a file of
// them changes. Members that are no credentials to this version stay in the file as they are.
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import { Option, Predicate, Schema } from "effect"

export const OAuth = Schema.Struct({
  type: Schema.Literal("oauth"),
  refresh: Schema.String,
  access: Schema.String,
  /** When the access token expires, in epoch milliseconds. */
  expires: NonNegativeInt,
  accountId: optional(Schema.String),
  /** The provider's host, where it is not the public one. */
  enterpriseUrl: optional(Schema.String),
}).annotate({ identifier: "OAuth" })

export const Api = Schema.Struct({
  type: Schema.Literal("api"),
  key: Schema.String,
  metadata: optional(Schema.Record(Schema.String, Schema.String)),
}).annotate({ identifier: "ApiAuth" })

export const WellKnown = Schema.Struct({
  type: Schema.Literal("wellknown"),
  /** The environment variable that holds the token while the source's configuration is loaded. */
  key: Schema.String,
  token: Schema.String,
}).annotate({ identifier: "WellKnownAuth" })

export const Info = Schema.Union([OAuth, Api, WellKnown]).annotate({ identifier: "Auth" })
export type Info = typeof Info.Type

export type Members = Readonly<Record<string, unknown>>

/** What becomes of members: a credential takes the member's place, undefined removes it. */
export type Change = ReadonlyMap<string, Info | undefined>

/** The members of a JSON object, or undefined when the text is none. */
export const parse = (text: string): Members | undefined => {
  try {
    const value: unknown = JSON.parse(text)
    return Predicate.isReadonlyObject(value) ? value : undefined
  } catch {
    return undefined
  }
}

const decode = Schema.decodeUnknownOption(Info)

export const valid = (members: Members): Record<string, Info> =>
  Object.fromEntries(
    Object.entries(members).flatMap(([key, value]) =>
      Option.match(decode(value), { onNone: () => [], onSome: (info) => [[key, info]] }),
    ),
  )

// Sources are known by their address, which people write with and without a slash at its end.
const withoutSlashes = (key: string) => key.replace(/\/+$/, "")

export const setting = (key: string, info: Info): Change =>
  new Map([
    [key, undefined],
    [`${withoutSlashes(key)}/`, undefined],
    [withoutSlashes(key), info],
  ])

export const removing = (key: string): Change =>
  new Map([
    [key, undefined],
    [withoutSlashes(key), undefined],
  ])

/** Members keep their order; new ones come last. */
export const apply = (members: Members, change: Change): Members => {
  const result = new Map(Object.entries(members))
  for (const [key, info] of change) {
    if (info) result.set(key, info)
    else result.delete(key)
  }
  return Object.fromEntries(result)
}
