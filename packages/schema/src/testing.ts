// For tests of records: what holds for every one of them, whatever its fields.
import { Schema } from "effect"
import { expect, it } from "vitest"

type Fields = Readonly<Record<string, unknown>>

/**
 * The smallest and the fullest form come back as they were, and an optional field is absent or valid, never null.
 * `more` holds the optional fields; it may also hold fuller values of required ones.
 */
export const expectRecord = (schema: Schema.Codec<any, any>, required: Fields, more: Fields = {}) => {
  const decode = Schema.decodeUnknownSync(schema)
  const encode = Schema.encodeUnknownSync(schema)
  for (const sample of [required, { ...required, ...more }]) expect(encode(decode(sample))).toStrictEqual(sample)
  for (const key of Object.keys(more)) {
    expect(() => decode({ ...required, [key]: null }), `${key}: null`).toThrow()
    if (!(key in required)) expect(encode({ ...decode(required), [key]: undefined })).toStrictEqual(required)
  }
}

/** One test for each record of a table. */
export const testRecords = (
  records: ReadonlyArray<
    readonly [name: string, schema: Schema.Codec<any, any>, required: Fields, more?: Fields | undefined]
  >,
) => {
  for (const [name, schema, required, more] of records) {
    it(`${name} comes back as it was`, () => expectRecord(schema, required, more))
  }
}
