// One named entry of the configuration, an MCP server or a mode, as the files spell it and as the server resolved it.
// A save writes only the fields that the user changed, so references, comments and unknown fields stay.
import { isDeepStrictEqual } from "node:util"
import { mergeDeep } from "@zodezidez/core/util/merge"
import { fieldsOf, type Loose } from "../chat/model/loose.ts"
import {
  applyConfigEdits,
  holdersOf,
  type Keys,
  type PlacedEdit,
  placeEdit,
  type ScopeFiles,
  valueAt,
} from "../config-files/config-file.ts"
import { hasReference, requireReferencedFiles, withAbsoluteReferences, withReferences } from "./references.ts"
import { disposeConfig, getZodezIdezConfig, type SettingsTarget, scopeFiles } from "./target.ts"

export const SET_ELSEWHERE = "Эта настройка задана в другой области"
const CHANGED_BY_HAND =
  "Эту настройку изменили в файле. Обновите список, чтобы увидеть её, или сохраните ещё раз, чтобы заменить."
export const CLEARED_ELSEWHERE = `${SET_ELSEWHERE}: очистить её можно только там`

type Section = "mcp" | "mode"

export interface Entry {
  readonly keys: Keys
  readonly scope: ScopeFiles
  /** As the scope's files spell it. */
  readonly own: Loose
  /** As the user's global files spell it, under a project's; empty in the global scope. */
  readonly inherited: Loose
  readonly resolved: unknown
}

export async function readEntry(target: SettingsTarget, section: Section, name: string): Promise<Entry> {
  const keys = [section, name]
  const [scope, global, config] = await Promise.all([
    scopeFiles(target),
    target.scope === "project" ? scopeFiles({ ...target, scope: "global" }) : undefined,
    getZodezIdezConfig(target),
  ])
  const own = scope.stored.map((file) => valueAt(file.config, keys))
  const inherited = (global?.stored ?? []).map((file) =>
    withAbsoluteReferences(target.files, file.path, valueAt(file.config, keys)),
  )
  // The server keeps its global configuration, and may still know an entry that was taken out by hand.
  const isGone = target.scope === "global" && holdersOf(scope.stored, keys).length === 0
  const resolved = isGone ? undefined : valueAt(config, keys)
  return { keys, scope, own: merged(own), inherited: merged(inherited), resolved }
}

const merged = (layers: unknown[]) => layers.map(fieldsOf).reduce<Loose>((under, over) => mergeDeep(under, over), {})

const isFlagOrEmpty = (value: unknown) => typeof value === "boolean" || isDeepStrictEqual(value, {})

/** The fields in which the form differs from what it was shown, ready for a file. A cleared field is `undefined`. */
export function changedFields(entry: Entry, shown: Loose, sent: Loose): Record<string, unknown> {
  const spelled = { ...entry.inherited, ...entry.own }
  const resolved = fieldsOf(entry.resolved)
  const fields = Object.keys({ ...sent, ...shown }).filter((field) => !isDeepStrictEqual(shown[field], sent[field]))
  // A file can't take away what another layer says. A flag is not cleared, but set the other way by the caller.
  const staysShown = (field: string) => entry.own[field] === undefined && !isFlagOrEmpty(shown[field])
  if (fields.some((field) => sent[field] === undefined && staysShown(field))) throw new Error(CLEARED_ELSEWHERE)
  return Object.fromEntries(
    fields.map((field) => [field, withReferences(sent[field], spelled[field], resolved[field])]),
  )
}

/** Sets and removes single fields. A field that no file has yet goes to the file that defines the entry. */
export function fieldEdits({ keys, scope }: Entry, changes: Loose): PlacedEdit[] {
  const home = holdersOf(scope.stored, [...keys, "type"]).at(-1) ?? holdersOf(scope.stored, keys).at(-1)
  const files = { ...scope, canonical: home?.path ?? scope.canonical }
  return Object.entries(changes).flatMap(([field, value]) => replacement(files, [...keys, field], value))
}

/** Replaces the entry as a whole, or removes it without a value. */
export const entryEdits = ({ keys, scope }: Pick<Entry, "keys" | "scope">, value: Loose | undefined) =>
  replacement(scope, keys, value)

/** The server merges maps, so the keys of a replaced one would show through from the files under the deciding one. */
function replacement(scope: ScopeFiles, keys: Keys, value: unknown): PlacedEdit[] {
  const edits = placeEdit(scope, { keys, value })
  if (value === undefined || typeof value !== "object" || Array.isArray(value)) return edits
  return [...edits, ...placeEdit(scope, { keys, value: undefined }).slice(0, -1)]
}

/**
 * The server keeps its copy of the files, and the form shows that copy. A newer text in a file was never shown, so it is
 * replaced only by a second save.
 */
export async function refuseOutdated(target: SettingsTarget, entry: Entry, edits: readonly PlacedEdit[]) {
  const isNewer = ({ path, keys, value }: PlacedEdit) => {
    const spelled = valueAt(entry.scope.stored.find((file) => file.path === path)?.config, keys)
    if (value === undefined || !isText(spelled) || hasReference(JSON.stringify(spelled))) return false
    return !isDeepStrictEqual(spelled, valueAt(entry.resolved, keys.slice(entry.keys.length)))
  }
  if (!edits.some(isNewer)) return
  await disposeConfig(target)
  // A layer over this file may say something else, and then the server has not missed anything.
  const read = valueAt(await getZodezIdezConfig(target), entry.keys)
  if (!isDeepStrictEqual(read, entry.resolved)) throw new Error(CHANGED_BY_HAND)
}

const isText = (value: unknown) => typeof value === "string" || Array.isArray(value)

export async function writeEdits(target: SettingsTarget, edits: readonly PlacedEdit[]) {
  for (const { path, value } of edits) await requireReferencedFiles(target.files, path, value)
  await applyConfigEdits(target.files, edits)
  await disposeConfig(target)
}

export async function deleteZodezIdezConfigEntry(target: SettingsTarget, section: Section, name: string) {
  const keys = [section, name]
  const edits = entryEdits({ keys, scope: await scopeFiles(target) }, undefined)
  if (edits.length > 0) return writeEdits(target, edits)
  // Taken out by hand, but the server still remembers it. Otherwise nothing is disposed, as that ends running chats.
  if (target.scope === "global" && valueAt(await getZodezIdezConfig(target), keys)) return disposeConfig(target)
  const everyLayer = await getZodezIdezConfig({ ...target, scope: "project" })
  if (valueAt(everyLayer, keys) !== undefined) throw new Error(SET_ELSEWHERE)
}
