// One named entry of the configuration, an MCP server or a mode. A save writes only the fields that the user changed, so
// references, comments and unknown fields stay.
import { isDeepStrictEqual } from "node:util"
import { fieldsOf, type Loose } from "../chat/model/loose.ts"
import { holdersOf, type PlacedEdit, placeEdit, type ScopeFiles, valueAt } from "../config-files/config-file.ts"
import { withReferences } from "./references.ts"
import { readSetting, type Setting } from "./setting.ts"
import { getZodezIdezConfig, type SettingsTarget, writeEdits } from "./target.ts"
import { serverName } from "./values.ts"

export const SET_ELSEWHERE = "Эта настройка задана в другой области"
export const CHANGED_BY_HAND =
  "Эту настройку изменили в файле. Обновите список, чтобы увидеть её, или сохраните ещё раз, чтобы заменить."
const REMOVED_BY_HAND = "Эту настройку удалили из файла. Обновите список и, если она нужна, создайте её заново."
export const CLEARED_ELSEWHERE = `${SET_ELSEWHERE}: очистить её можно только там`

type Section = "mcp" | "mode"

export interface Entry extends Setting {
  readonly own: Loose
  readonly inherited: Loose
}

const isKnown = ({ own, inherited, shown, resolved }: Setting) =>
  [own, inherited, shown, resolved].some((value) => value !== undefined)

/** Of a server that another layer has defined, its switch may be left. */
const isGone = (shown: unknown, resolved: unknown) =>
  resolved === undefined || (fieldsOf(shown).type !== undefined && fieldsOf(resolved).type === undefined)

/**
 * An entry that there is may have any name. That of a new one keeps to the rule. One that the page has `shown` is no new
 * one: made again from there, it would bring back what was deleted by hand, with its references spelled out.
 */
export async function readEntry(
  target: SettingsTarget,
  section: Section,
  name: string,
  shown?: unknown,
): Promise<Entry> {
  const given = await readSetting(target, [section, name])
  if (shown !== undefined && isGone(shown, given.resolved)) throw new Error(REMOVED_BY_HAND)
  const ruled = isKnown(given) ? name : serverName(name)
  const entry = ruled === name ? given : await readSetting(target, [section, ruled])
  return { ...entry, own: fieldsOf(entry.own), inherited: fieldsOf(entry.inherited) }
}

/**
 * What the user wants of an entry: the fields that he changed, and all others as they are now. A text that was edited by
 * hand and never shown is replaced only by a second save.
 */
export function wantedFields(shown: Loose, sent: Loose, current: Loose): Loose {
  const isSame = (field: string, one: Loose, other: Loose) => isDeepStrictEqual(one[field], other[field])
  const fields = Object.keys({ ...current, ...shown, ...sent }).map((field) => {
    if (isSame(field, sent, shown)) return [field, current[field]]
    const isNews = isText(current[field]) && !isSame(field, current, shown) && !isSame(field, current, sent)
    if (isNews) throw new Error(CHANGED_BY_HAND)
    return [field, sent[field]]
  })
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

const isText = (value: unknown) => typeof value === "string" || Array.isArray(value)

const isFlagOrEmpty = (value: unknown) => typeof value === "boolean" || isDeepStrictEqual(value, {})

/** The fields that differ, ready for a file. A cleared field is `undefined`. */
export function changedFields(entry: Entry, current: Loose, wanted: Loose): Record<string, unknown> {
  const spelled = { ...entry.inherited, ...entry.own }
  const resolved = fieldsOf(entry.resolved)
  const fields = Object.keys({ ...wanted, ...current }).filter(
    (field) => !isDeepStrictEqual(current[field], wanted[field]),
  )
  // A file can't take away what another layer says. A flag is not cleared, but set the other way by the caller.
  const staysShown = (field: string) => entry.own[field] === undefined && !isFlagOrEmpty(current[field])
  if (fields.some((field) => wanted[field] === undefined && staysShown(field))) throw new Error(CLEARED_ELSEWHERE)
  return Object.fromEntries(
    fields.map((field) => [field, withReferences(wanted[field], spelled[field], resolved[field])]),
  )
}

/** Sets and removes single fields. A field that no file has yet goes to the file that defines the entry. */
export function fieldEdits({ keys, scope }: Entry, changes: Loose): PlacedEdit[] {
  const home = holdersOf(scope.stored, [...keys, "type"]).at(-1) ?? holdersOf(scope.stored, keys).at(-1)
  const files = { ...scope, canonical: home?.path ?? scope.canonical }
  return Object.entries(changes).flatMap(([field, value]) => replacement(files, [...keys, field], value))
}

/** Replaces the entry as a whole, or removes it without a value. */
export const entryEdits = ({ keys, scope }: Pick<Setting, "keys" | "scope">, value: Loose | undefined) =>
  replacement(scope, keys, value)

/** The server merges maps, so the keys of a replaced one would show through from the files under the deciding one. */
function replacement(scope: ScopeFiles, keys: Setting["keys"], value: unknown): PlacedEdit[] {
  const edits = placeEdit(scope, { keys, value })
  if (value === undefined || typeof value !== "object" || Array.isArray(value)) return edits
  return [...edits, ...placeEdit(scope, { keys, value: undefined }).slice(0, -1)]
}

export async function deleteEntry(target: SettingsTarget, section: Section, name: string) {
  const setting = await readSetting(target, [section, name])
  const edits = entryEdits(setting, undefined)
  if (edits.length > 0) return writeEdits(target, edits)
  const everyLayer = await getZodezIdezConfig({ ...target, scope: "project" })
  if (valueAt(everyLayer, setting.keys) !== undefined) throw new Error(SET_ELSEWHERE)
}
