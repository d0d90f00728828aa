// Readers for an agent server's records. A missing or mistyped field never fails: it only counts as absent.
import { isPlainObject } from "@zodezidez/core/util/merge"

export type Loose = Readonly<Record<string, unknown>>

const nothing: Loose = {}

export const recordOf = (value: unknown): Loose | undefined => (isPlainObject(value) ? value : undefined)

/** The fields of a record, and none for anything else. */
export const fieldsOf = (value: unknown): Loose => recordOf(value) ?? nothing

/** The records of a list. */
export const recordsOf = (value: unknown): Loose[] => (Array.isArray(value) ? value.filter(isPlainObject) : [])

export const stringOf = (value: unknown) => (typeof value === "string" ? value : undefined)

/** A string that is not blank, untrimmed. */
export const textOf = (value: unknown) => (typeof value === "string" && /\S/.test(value) ? value : undefined)

/** The strings of a list that are not blank. */
export const textsOf = (value: unknown) => (Array.isArray(value) ? value.flatMap((item) => textOf(item) ?? []) : [])

export const numberOf = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : undefined)

/** A finite number of at least 0. */
export const amountOf = (value: unknown) => ((numberOf(value) ?? -1) >= 0 ? (value as number) : undefined)

export const booleanOf = (value: unknown) => (typeof value === "boolean" ? value : undefined)

/** For a field that is either true or left out. */
export const flagOf = (value: unknown): true | undefined => (value === true ? true : undefined)

export const oneOf = <const Choice>(value: unknown, choices: readonly Choice[]) =>
  choices.find((choice) => choice === value)

type Present<Fields> = { [Key in keyof Fields as undefined extends Fields[Key] ? never : Key]: Fields[Key] } & {
  [Key in keyof Fields as undefined extends Fields[Key] ? Key : never]?: Exclude<Fields[Key], undefined>
}

/** The record without its fields that have no value, as the page expects it. */
export function present<const Fields extends object>(fields: Fields): Present<Fields> {
  const result: Record<string, unknown> = {}
  for (const key in fields) if (fields[key] !== undefined) result[key] = fields[key]
  return result as Present<Fields>
}
