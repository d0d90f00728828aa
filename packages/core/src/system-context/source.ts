// A source of the system context: a value with the texts by which a model is told of it, of its change and of its end.
import { optional } from "@zodezidez/schema/base"
import { Effect, Option, Schema } from "effect"

/** An owner, a slash and a name. */
export const Key = Schema.String.check(Schema.isPattern(/^[a-z0-9][a-z0-9._-]*\/[a-z0-9][a-z0-9._/-]*$/)).pipe(
  Schema.brand("SystemContext.Key"),
)
export type Key = typeof Key.Type

/** What a source loads when it can't tell its value just now. */
export const unavailable: unique symbol = Symbol("SystemContext.unavailable")
export type Unavailable = typeof unavailable

export interface Source<A> {
  readonly key: Key
  readonly codec: Schema.Codec<A, any>
  readonly load: Effect.Effect<A | Unavailable>
  readonly baseline: (value: A) => string
  readonly update: (previous: A, current: A) => string
  /** Without it, the source's end makes a new baseline necessary. */
  readonly removed?: (value: A) => string
}

export const SourceSnapshot = Schema.Struct({
  value: Schema.Json,
  /** Rendered ahead: when it is needed, the source is gone. */
  removed: optional(Schema.NonEmptyString),
})
export type SourceSnapshot = typeof SourceSnapshot.Type

export interface Rendered {
  readonly text: string
  readonly snapshot: SourceSnapshot
}

export type Comparison =
  { readonly _tag: "Incompatible" | "Unchanged" } | { readonly _tag: "Updated"; readonly render: () => Rendered }

/** A source with its current value, whose type nobody needs to know from here on. */
export interface Loaded {
  readonly baseline: () => Rendered
  readonly compare: (stored: unknown) => Comparison
}

export interface Handle {
  readonly key: Key
  readonly load: Effect.Effect<Loaded | Unavailable>
}

const loaded = <A>({ key, codec, baseline, update, removed }: Source<A>, value: A): Loaded => {
  const checked = (kind: string, text: string) => {
    if (text === "") throw new Error(`System context source ${key} rendered an empty ${kind}`)
    return text
  }
  const rendered = (kind: string, text: string): Rendered => ({
    text: checked(kind, text),
    snapshot: {
      value: Schema.encodeSync(codec)(value),
      ...(removed && { removed: checked("removal", removed(value)) }),
    },
  })
  return {
    baseline: () => rendered("baseline", baseline(value)),
    compare: (stored) => {
      const previous = Schema.decodeUnknownOption(codec)(stored)
      if (Option.isNone(previous)) return { _tag: "Incompatible" }
      if (Schema.toEquivalence(codec)(previous.value, value)) return { _tag: "Unchanged" }
      return { _tag: "Updated", render: () => rendered("update", update(previous.value, value)) }
    },
  }
}

export const toHandle = <A>(source: Source<A>): Handle => ({
  key: source.key,
  load: Effect.map(source.load, (value) => (value === unavailable ? unavailable : loaded(source, value))),
})
