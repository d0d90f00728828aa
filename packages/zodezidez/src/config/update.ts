// Writes changes into a configuration file. The file's own text is edited, so its references never turn into the
// secrets that they stand for, and nothing is written that the loader would refuse.
import { mkdir } from "node:fs/promises"
import { dirname } from "node:path"
import { patchJsonc } from "@zodezidez/core/config/edit"
import * as Bom from "@zodezidez/core/util/bom"
import { UpdateError, updateFile } from "@zodezidez/core/util/file-update"
import { isPlainObject, mergeDeep, own } from "@zodezidez/core/util/merge"
import type { Info } from "@zodezidez/core/v1/config/config"
import { Effect } from "effect"
import { parse } from "jsonc-parser"
import * as Document from "./document.ts"
import * as Parse from "./parse.ts"
import * as Variable from "./variable.ts"

export interface Updated {
  /** The file's settings now. References stay references wherever the settings make sense with them. */
  readonly info: Info
  readonly changed: boolean
}

/** Lays a patch over a file. Changes of one file wait for each other; a missing file is created. */
export const updateConfigFile = Effect.fnUntraced(function* (path: string, patch: Readonly<Record<string, unknown>>) {
  let result: Updated | undefined
  yield* Effect.tryPromise({
    try: () => mkdir(dirname(path), { recursive: true }),
    catch: (cause) => new UpdateError(path, cause),
  })
  yield* updateFile(path, (stored) =>
    attempt(async () => {
      const { bom, text } = Bom.split(stored ?? "")
      const before = text.trim() ? text : "{}"
      Parse.jsonc(await Variable.expand({ type: "path", path, text: before }), path)
      const after = patchText(path, before, patch)
      result = { info: await read(path, after), changed: after !== before }
      return result.changed ? Bom.join(after, bom) : undefined
    }),
  )
  return result!
})

const attempt = <A>(run: () => Promise<A>) => Effect.tryPromise({ try: run, catch: (error) => error })

const read = async (path: string, text: string) => {
  const expanded = await Variable.expand({ type: "path", path, text })
  const loaded = Document.check(expanded, path)
  if (expanded.text === text) return loaded
  try {
    return Document.check(text, path)
  } catch {
    return loaded
  }
}

/** Plain JSON is written anew. Where comments or references would suffer, the text is edited in place. */
export const patchText = (path: string, text: string, patch: unknown) => {
  const written: unknown = parse(text)
  const complete = keepBareAction(written, patch)
  return isPlainJson(path, text) ? JSON.stringify(mergeDeep(written, complete), null, 2) : patchJsonc(text, complete)
}

const isPlainJson = (path: string, text: string) => {
  if (path.endsWith(".jsonc")) return false
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

/** `"permission": "deny"` holds for everything; rules that are laid over it must leave it in force for the rest. */
const keepBareAction = (written: unknown, patch: unknown): unknown => {
  if (!isPlainObject(written) || !isPlainObject(patch)) return patch
  return Object.fromEntries(
    Object.entries(patch).map(([key, value]) => {
      const current = own(written, key)
      const isBare = key === "permission" && typeof current === "string" && isPlainObject(value)
      return [
        key,
        isBare && Object.keys(value).length > 0 ? { "*": current, ...value } : keepBareAction(current, value),
      ]
    }),
  )
}
