// Map and Set. Their keys, values and entries come as arrays, since a script has no iterators.
import { failure } from "../interpreter/errors.ts"
import { checkItems, checkTexts } from "../sizes.ts"
import { SandboxMap, SandboxSet } from "../values.ts"
import { applyCollectionCallback, forEachEntry } from "./callbacks.ts"
import { type Arguments, methods, spreadItems } from "./value.ts"

// Both are filled here, item by item: no time-out stops the host's constructors.
export const constructMap = ([initial]: Arguments) => {
  const result = new SandboxMap()
  if (initial == null) return result
  if (!Array.isArray(initial) && !(initial instanceof SandboxMap)) {
    throw failure("new Map(...) expects an array of [key, value] pairs, a Map, or no argument.")
  }
  const pairs = spreadItems(initial)!
  // All pairs are checked before the first is stored. Any array counts as a pair: an empty one
  // gives an `undefined` key, and items past the second are ignored.
  if (!pairs.every(Array.isArray)) throw failure("new Map(...) expects [key, value] pairs.")
  // Storing a key makes the host read its text, so the keys are summed first. Values are only
  // stored and aren't counted.
  checkTexts(pairs.map(([key]) => key))
  // A repeated key keeps its first place and takes the last value: [["a", 1], ["a", 2]] leaves one
  // entry, with 2.
  for (const [key, value] of pairs) result.map.set(key, value)
  return result
}

export const constructSet = ([initial]: Arguments) => {
  const result = new SandboxSet()
  if (initial == null) return result
  if (!Array.isArray(initial) && typeof initial !== "string" && !(initial instanceof SandboxSet)) {
    throw failure("new Set(...) expects an array, Set, string, or no argument.")
  }
  const members = spreadItems(initial)!
  // Summed before the loop, repeats included, because the host must read each text to find out
  // whether it is already a member.
  checkTexts(members)
  for (const member of members) result.set.add(member)
  return result
}

export const mapMethods = methods<SandboxMap>({
  get: ({ map }, [key]) => map.get(key),
  has: ({ map }, [key]) => map.has(key),
  set: (self, [key, value]) => {
    // The size is checked after storing, so that replacing the value of an existing key still
    // works in a full Map. `self` is returned so that calls can be chained.
    checkItems(self.map.set(key, value).size)
    return self
  },
  delete: ({ map }, [key]) => map.delete(key),
  clear: ({ map }) => map.clear(),
  keys: ({ map }) => [...map.keys()],
  values: ({ map }) => [...map.values()],
  entries: spreadItems,
  // The callback gets `self`, the script's own Map, and not the host's map inside it.
  forEach: (self, [callback], _, run) =>
    forEachEntry(applyCollectionCallback(run, callback, "Map.forEach"), self.map, self),
})

export const setMethods = methods<SandboxSet>({
  has: ({ set }, [member]) => set.has(member),
  add: (self, [member]) => {
    checkItems(self.set.add(member).size)
    return self
  },
  delete: ({ set }, [member]) => set.delete(member),
  clear: ({ set }) => set.clear(),
  keys: spreadItems,
  values: spreadItems,
  entries: ({ set }) => [...set].map((member) => [member, member]),
  // `entries()` gives each member as both key and value, the pairs that `forEachEntry` needs, so
  // the callback gets the member twice.
  forEach: (self, [callback], _, run) =>
    forEachEntry(applyCollectionCallback(run, callback, "Set.forEach"), self.set.entries(), self),
})
