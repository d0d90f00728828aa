// The small schemas that every record is made of: numbers, times, paths, and the rule for optional fields.
import { DateTime, Option, Predicate, Schema, SchemaGetter } from "effect"

export const NonNegativeInt = Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))
export const PositiveInt = Schema.Int.check(Schema.isGreaterThan(0))
export const NonNegative = Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0))

/** A point in time: epoch milliseconds outside, a UTC date-time inside. */
export const DateTimeUtcFromMillis = Schema.Finite.pipe(
  Schema.decodeTo(Schema.DateTimeUtc, {
    decode: SchemaGetter.dateTimeUtcFromInput(),
    encode: SchemaGetter.transform(DateTime.toEpochMillis),
  }),
)

// Paths are told apart by type only: which one a text is, its origin decides.
export const RelativePath = Schema.String.pipe(Schema.brand("RelativePath"))
export type RelativePath = typeof RelativePath.Type
export const AbsolutePath = Schema.String.pipe(Schema.brand("AbsolutePath"))
export type AbsolutePath = typeof AbsolutePath.Type

/**
 * A field that may be missing. On the wire it is either absent or valid, never null; in memory it may also be
 * undefined, which encoding leaves out.
 */
export const optional = <S extends Schema.Top>(schema: S) =>
  Schema.optionalKey(schema).pipe(
    Schema.decodeTo(Schema.optional(Schema.toType(schema)), {
      decode: SchemaGetter.passthrough({ strict: false }),
      encode: SchemaGetter.transformOptional(Option.filter(Predicate.isNotUndefined)),
    }),
  )

/** A text that names things of one kind: it begins with the kind's prefix. */
export const prefixed = (prefix: string) =>
  Schema.String.check(
    Schema.makeFilter((value: string) => value.startsWith(prefix) || `Expected a text that begins with "${prefix}"`),
  )

/** A JSON object with any keys and values. */
export const JsonMap = Schema.Record(Schema.String, Schema.Any)
