// Declares events. A definition is the schema of its event's envelope and carries what the event log needs to store
// and to read it back.
import { Schema } from "effect"
import { optional, prefixed } from "./base.ts"
import * as Identifier from "./identifier.ts"
import * as Location from "./location.ts"

export const ID = Object.assign(prefixed("evt_").pipe(Schema.brand("Event.ID")), {
  create: () => ID.make(`evt_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

/** Makes an event durable: `aggregate` is the data field that names what it belongs to. */
export interface Durability {
  readonly aggregate: string
  readonly version: number
}

const envelope = <Type extends string, Data extends Schema.Top>(type: Type, data: Data) =>
  Schema.Struct({
    id: ID,
    /** Annotations by the publisher; they travel with the event and are never stored. */
    metadata: optional(Schema.Record(Schema.String, Schema.Any)),
    type: Schema.Literal(type),
    /** Set by the event log when it commits the event. */
    durable: optional(Schema.Struct({ aggregateID: Schema.String, seq: Schema.Int, version: Schema.Int })),
    location: optional(Location.Ref),
    data,
  }).annotate({ identifier: type })

export type Definition<
  Type extends string = string,
  Fields extends Schema.Struct.Fields = Schema.Struct.Fields,
> = ReturnType<typeof envelope<Type, Schema.Struct<Fields>>> & {
  readonly type: Type
  readonly data: Schema.Struct<Fields>
  readonly durable?: Durability
}

/** Any definition, for lists and maps that don't care about the data. */
export interface AnyDefinition extends Schema.Top {
  readonly type: string
  readonly data: Schema.Codec<any, any>
  readonly durable?: Durability
}

/** One event as publishers, listeners and subscribers see it. */
export interface Envelope<Data = unknown> {
  readonly id: ID
  readonly metadata?: Readonly<Record<string, any>> | undefined
  readonly type: string
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number } | undefined
  readonly location?: Location.Ref | undefined
  readonly data: Data
}

export const define = <const Type extends string, const Fields extends Schema.Struct.Fields>(options: {
  readonly type: Type
  readonly schema: Fields
  readonly durable?: Durability
}): Definition<Type, Fields> => {
  const data = Schema.Struct(options.schema)
  return Object.assign(envelope(options.type, data), {
    type: options.type,
    data,
    ...(options.durable && { durable: options.durable }),
  })
}

export const inventory = <const Definitions extends ReadonlyArray<AnyDefinition>>(...definitions: Definitions) =>
  Object.freeze(definitions)

/** The key under which a durable event is stored and replicated: its type and the version of its data. */
export const versionedType = (type: string, version: number) => `${type}.${version}`

/** The newest definition of each type. */
export const latest = <D extends AnyDefinition>(definitions: ReadonlyArray<D>): ReadonlyMap<string, D> => {
  const map = new Map<string, D>()
  for (const definition of definitions) {
    const known = map.get(definition.type)
    if (known === definition) continue
    if (known) {
      if (!known.durable || !definition.durable || known.durable.version === definition.durable.version) {
        throw new Error(`Duplicate latest event definition for ${definition.type}`)
      }
      if (definition.durable.version < known.durable.version) continue
    }
    map.set(definition.type, definition)
  }
  return new FrozenMap(map)
}

/** The durable definitions by the key under which their events are stored. */
export const durable = <D extends AnyDefinition>(definitions: ReadonlyArray<D>): ReadonlyMap<string, D> => {
  const map = new Map<string, D>()
  for (const definition of definitions) {
    if (!definition.durable) continue
    const key = versionedType(definition.type, definition.durable.version)
    if (map.has(key)) throw new Error(`Duplicate durable event definition for ${key}`)
    map.set(key, definition)
  }
  return new FrozenMap(map)
}

class FrozenMap<K, V> implements ReadonlyMap<K, V> {
  readonly #map: ReadonlyMap<K, V>

  constructor(map: ReadonlyMap<K, V>) {
    this.#map = map
    Object.freeze(this)
  }

  get size() {
    return this.#map.size
  }
  get = (key: K) => this.#map.get(key)
  has = (key: K) => this.#map.has(key)
  keys = () => this.#map.keys()
  values = () => this.#map.values()
  entries = () => this.#map.entries();
  [Symbol.iterator] = () => this.#map.entries()
  forEach(callback: (value: V, key: K, map: ReadonlyMap<K, V>) => void) {
    for (const [key, value] of this.#map) callback(value, key, this)
  }
}
