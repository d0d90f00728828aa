// Searches through arrays and data objects. Each is searched once, however often it is shared.
import { invalidData } from "../interpreter/errors.ts"
import { isDataObject, isObject, isRuntimeReference, OpaqueReference } from "../values.ts"

const contains = (root: unknown, isWanted: (value: object) => boolean) => {
  if (!isObject(root)) return false
  let searched: Set<object> | undefined
  const search = (value: unknown): boolean => {
    if (!isObject(value)) return false
    if (isWanted(value)) return true
    if (value !== root) {
      searched ??= new Set()
      if (searched.has(value)) return false
      searched.add(value)
    }
    if (Array.isArray(value)) return value.some(search)
    if (isDataObject(value)) for (const key in value) if (search(value[key])) return true
    return false
  }
  return search(root)
}

const isOpaque = (value: object) => value instanceof OpaqueReference

export const containsRuntimeReference = (value: unknown) => contains(value, isRuntimeReference)

export const containsOpaqueReference = (value: unknown) => contains(value, isOpaque)

/** Before every store, so that no array or data object ever holds itself. */
export const rejectCircularInsertion = (container: object, value: unknown, label: string) => {
  if (contains(value, (each) => each === container)) throw invalidData(`${label} contains a circular value.`)
}
