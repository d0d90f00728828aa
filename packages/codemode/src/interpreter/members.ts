// What a script can read of each kind of value, and where it can write. Every name is looked up in a list or among
// own keys, so none leads to a prototype of the host.
import type * as ES from "acorn"
import { checkItems, countField } from "../sizes.ts"
import { rejectCircularInsertion } from "../stdlib/containment.ts"
import { methodsOf, namespaces } from "../stdlib/dispatch.ts"
import { mathConstants } from "../stdlib/math.ts"
import { numberConstants } from "../stdlib/number.ts"
import { regexpProperties } from "../stdlib/regexp.ts"
import { setUrlProperty, urlProperties } from "../stdlib/url.ts"
import {
  isBlockedMember,
  isDataObject,
  OpaqueReference,
  SandboxMap,
  SandboxPromise,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ToolReference,
} from "../values.ts"
import { failure, invalidData, locate, notAvailable, rejectBlockedKey, unsupported } from "./errors.ts"
import {
  CoercionFunction,
  GlobalMethodReference,
  GlobalNamespace,
  IntrinsicReference,
  PromiseMethodReference,
  PromiseNamespace,
} from "./model.ts"
import { promiseStatics } from "./promises.ts"

/**
 * Resolves `target[key]` for reading and for assignment. `readMember` sorts targets by kind: data
 * objects give their fields, opaque references give further references or constants, and the rest
 * give a bound method, an item or a listed property. `memberSlot` builds on it for assignment: it
 * reads first, then asks `storeOf` for a function that does the write. Checks on the kind of
 * target and the key mostly happen while the slot is made, and those on the value when it is
 * written.
 */
export type Key = string | number

/**
 * Other values are refused, not converted, so `o[true]` fails instead of reading the field "true".
 */
export const toPropertyKey = (value: unknown, node: ES.Node): Key => {
  if (typeof value === "string" || typeof value === "number") return value
  throw failure("Property key must be a string or number.", node)
}

/**
 * Any number counts, including -1 and 1.5: reading one of those gives undefined, while `storeItem`
 * refuses to write there.
 */
const isIndex = (key: Key) => typeof key === "number" || /^\d+$/.test(key)

/**
 * Throws for each key. The usual chaining methods get a message that points to `await`; other
 * names are told that the promise has not been awaited.
 */
const readPromise = (key: Key, node: ES.MemberExpression) => {
  const example = "e.g. `const result = await tools.ns.tool(...)`."
  if (key === "then" || key === "catch" || key === "finally") {
    throw unsupported(
      `Promise.prototype.${key} is not supported in CodeMode; use await instead (with try/catch to handle failures) - ${example}`,
      node.property,
    )
  }
  throw invalidData(
    `This value is an un-awaited Promise and has no readable properties; await it first - ${example}`,
    node.object,
  )
}

const readReference = (target: OpaqueReference, key: Key, node: ES.MemberExpression) => {
  const name = String(key)
  // A number is never safe here, so `tools[0]` is refused along with the blocked names.
  const isSafe = typeof key === "string" && !isBlockedMember(key)
  if (target instanceof ToolReference) {
    if (!isSafe) throw failure("Tool paths must use safe string property names.", node.property)
    // Nothing is called or looked up yet; the path just grows. From the empty path of `tools`,
    // `tools.a.b` gives a reference with the path "a", "b".
    return new ToolReference([...target.path, name])
  }
  if (target instanceof PromiseNamespace) {
    if (promiseStatics.has(name)) return new PromiseMethodReference(name)
    throw failure(
      `Promise.${name} is not available in CodeMode. Available: Promise.all, Promise.allSettled, Promise.race, Promise.resolve, and Promise.reject; consume promises with await.`,
      node.property,
    )
  }
  if (target instanceof GlobalNamespace) {
    if (!isSafe) throw notAvailable(`${target.name}.${name}`, node.property)
    if (target.name === "Math" && mathConstants.has(name)) return mathConstants.get(name)
    // Whether the method exists is not checked here: an unknown name also gives a reference.
    return new GlobalMethodReference(target.name, name)
  }
  // A name found in neither table falls through to the error at the end. No check for blocked
  // names is needed, since only listed names are returned.
  if (target instanceof CoercionFunction) {
    if (target.name === "Number" && numberConstants.has(name)) return numberConstants.get(name)
    if (namespaces.get(target.name)?.has(name)) return new GlobalMethodReference(target.name, name)
  }
  if (target instanceof SandboxPromise) return readPromise(key, node)
  throw invalidData("CodeMode runtime references are opaque and do not expose properties.", node.object)
}

/**
 * Names that are not listed for the kind of value give undefined, as a missing property does, and
 * do not fail.
 */
const readProperty = (target: unknown, name: string) => {
  // Beside its length, a match has `index` and `groups`.
  if (Array.isArray(target)) return Object.hasOwn(target, name) ? Reflect.get(target, name) : undefined
  if (typeof target === "string") return name === "length" ? target.length : undefined
  if (target instanceof SandboxRegExp) return regexpProperties.has(name) ? Reflect.get(target.regex, name) : undefined
  if (target instanceof SandboxURL) {
    if (name === "searchParams") return target.searchParams
    return urlProperties.has(name) ? Reflect.get(target.url, name) : undefined
  }
  if (name !== "size") return undefined
  if (target instanceof SandboxMap) return target.map.size
  if (target instanceof SandboxSet) return target.set.size
  return target instanceof SandboxURLSearchParams ? target.params.size : undefined
}

/**
 * The order matters. Data objects come first, so a field called `map` or `size` is plain data and
 * never a method. For arrays and strings, methods come before items and other properties, and a
 * method is returned bound to its target so that a later call knows its receiver.
 */
export const readMember = (target: unknown, key: Key, node: ES.MemberExpression): unknown => {
  if (isDataObject(target)) {
    rejectBlockedKey(key, node.property)
    // A missing field gives undefined, which is also what lets `memberSlot` go on to create new
    // fields.
    return target[key]
  }
  if (target instanceof OpaqueReference) return readReference(target, key, node)
  const methods = methodsOf(target)
  if (!methods) throw failure("Cannot access a property on a non-object value.", node.object)
  if (typeof key === "string" && methods.has(key)) return new IntrinsicReference(target, key)
  if (Array.isArray(target)) rejectBlockedKey(key, node.property)
  if ((Array.isArray(target) || typeof target === "string") && isIndex(key)) return target[Number(key)]
  return readProperty(target, String(key))
}

/** Something that can be assigned to. */
export interface Slot {
  readonly read: () => unknown
  /** Gives the value back. */
  readonly write: (value: unknown) => unknown
}

/**
 * Writes past the end fill the gap with undefined, so no holes arise: with two items, writing at
 * index 4 adds undefined at 2 and 3 and leaves five items.
 */
const storeItem = (list: Array<unknown>, index: number, value: unknown) => {
  if (!Number.isInteger(index) || index < 0) throw invalidData("Array assignment index must be a non-negative integer.")
  // This check and the next one come before the filling loop, so a huge index fails at once and a
  // refused write leaves the list unchanged.
  checkItems(index + 1)
  rejectCircularInsertion(list, value, "Array assignment result")
  while (list.length < index) list.push(undefined)
  list[index] = value
}

const storeOf = (target: unknown, key: Key, node: ES.Node): ((value: unknown) => void) => {
  if (isDataObject(target)) {
    return (value) => {
      rejectCircularInsertion(target, value, "Object assignment result")
      // Only a new field counts towards the size, and it must be counted before the assignment,
      // after which the key would be present.
      if (!(key in target)) countField(target)
      target[key] = value
    }
  }
  const name = String(key)
  if (Array.isArray(target)) {
    // Index keys are handled before names, so "2" and 2 write the same item.
    if (isIndex(key)) return (value) => storeItem(target, Number(key), value)
    if (name === "length") throw failure("Array length cannot be assigned in CodeMode.", node)
    if (methodsOf(target)?.has(name)) throw failure("Array methods cannot be assigned in CodeMode.", node)
  }
  if (target instanceof SandboxURL && urlProperties.has(name)) return (value) => setUrlProperty(target, name, value)
  throw failure("Only data fields may be assigned in CodeMode.", node)
}

/**
 * The read happens once, when the slot is made: `read` gives that value even if the field has
 * changed since. Errors from the write get the position of the member expression unless they
 * already have one.
 */
export const memberSlot = (target: unknown, key: Key, node: ES.MemberExpression): Slot => {
  // What can't be read, a blocked name above all, can't be written.
  const current = readMember(target, key, node)
  const store = storeOf(target, key, node)
  return {
    read: () => current,
    write: (value) => {
      try {
        store(value)
        return value
      } catch (error) {
        throw locate(error, node)
      }
    },
  }
}
