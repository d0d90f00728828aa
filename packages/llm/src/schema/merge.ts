// Lays layers of options over each other: earliest first, later values win, a value that is missing never clears one.
// A single layer that needs no change is returned itself, so callers may compare by identity.
import { isRecord } from "../utils/record.ts"
import { GenerationOptions, HttpOptions, type ProviderOptions } from "./options.ts"

type Layers<T> = ReadonlyArray<T | undefined>
type Json = Readonly<Record<string, any>>

const present = <T>(layers: Layers<T>) => layers.filter((layer) => layer !== undefined)

const combine = (
  records: ReadonlyArray<Json>,
  value: (before: any, next: any) => unknown = (_, next) => next,
): Json | undefined => {
  const merged: Record<string, unknown> = {}
  for (const record of records) {
    for (const [key, next] of Object.entries(record)) {
      if (next === undefined || key === "__proto__") continue
      const result = value(Object.hasOwn(merged, key) ? merged[key] : undefined, next)
      if (result !== undefined) merged[key] = result
    }
  }
  return Object.keys(merged).length > 0 ? merged : undefined
}

/** Merges deeply; lists are replaced, not joined. */
export const mergeJsonRecords = (...layers: Layers<Json>): Json | undefined => {
  const records = present(layers)
  if (records.length === 1 && !Object.values(records[0]!).includes(undefined)) return records[0]
  return combine(records, (before, next) =>
    isRecord(before) && isRecord(next) ? (mergeJsonRecords(before, next) ?? {}) : next,
  )
}

export const mergeStringRecords = (
  ...layers: Layers<Readonly<Record<string, string>>>
): Readonly<Record<string, string>> | undefined => {
  const records = present(layers)
  return records.length === 1 ? records[0] : combine(records)
}

/** Merges each provider's options deeply and on their own. */
export const mergeProviderOptions = (...layers: Layers<ProviderOptions>): ProviderOptions | undefined =>
  combine(present(layers), (before, next) => mergeJsonRecords(before, next))

export const mergeHttpOptions = (...layers: Layers<HttpOptions>): HttpOptions | undefined => {
  const body = mergeJsonRecords(...layers.map((layer) => layer?.body))
  const headers = mergeStringRecords(...layers.map((layer) => layer?.headers))
  const query = mergeStringRecords(...layers.map((layer) => layer?.query))
  return body || headers || query ? new HttpOptions({ body, headers, query }) : undefined
}

export const mergeGenerationOptions = (...layers: Layers<GenerationOptions>): GenerationOptions | undefined => {
  const merged = combine(present(layers))
  return merged && new GenerationOptions(merged)
}
