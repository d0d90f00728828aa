// The user's own working modes: the entries of the configuration's `mode`, each of which the server offers as an agent.
import type { ModeEntry } from "../../bridge/records/agent-settings.ts"
import { booleanOf, fieldsOf, type Loose, oneOf, present, recordOf } from "../chat/model/loose.ts"
import {
  changedFields,
  deleteZodezIdezConfigEntry,
  entryEdits,
  fieldEdits,
  readEntry,
  refuseOutdated,
  writeEdits,
} from "./entry.ts"
import { getZodezIdezConfig, type SettingsTarget } from "./target.ts"
import { positiveIntegerOf, serverName, trimmedOf } from "./values.ts"

/** Rules with patterns are more than the form can show: for it they are absent, and a save leaves them alone. */
function permissionOf(value: unknown) {
  const map = recordOf(value)
  const isFlat = map && Object.values(map).every((action) => oneOf(action, ["allow", "ask", "deny"]))
  return isFlat ? (map as ModeEntry["permission"]) : undefined
}

const modeFields = (mode: Loose) =>
  present({
    name: trimmedOf(mode.name),
    description: trimmedOf(mode.description),
    prompt: trimmedOf(mode.prompt),
    model: trimmedOf(mode.model),
    variant: trimmedOf(mode.variant),
    steps: positiveIntegerOf(mode.steps),
    hidden: booleanOf(mode.hidden),
    permission: permissionOf(mode.permission),
  })

export function validateMode(mode: Loose): ModeEntry {
  const id = serverName(mode.id)
  const fields = modeFields(mode)
  if (mode.permission && !fields.permission) throw new Error("Правила агента содержат недопустимое действие")
  if (mode.steps !== undefined && !fields.steps) throw new Error("Лимит шагов должен быть положительным числом")
  return { id, ...fields }
}

/** Lists the modes. */
export async function veveVizirAzarUrova(target: SettingsTarget): Promise<ModeEntry[]> {
  return Object.entries(fieldsOf((await getZodezIdezConfig(target)).mode))
    .flatMap(([id, mode]) => (recordOf(mode) ? [{ id, ...modeFields(fieldsOf(mode)) }] : []))
    .sort((left, right) => left.id.localeCompare(right.id))
}

/** Saves a mode. Of a global one, a project's file gets only what differs. */
export async function vudoVozarEdorErir(target: SettingsTarget, mode: Loose) {
  const { id, ...fields } = validateMode(mode)
  const entry = await readEntry(target, "mode", id)
  const isNew = entry.resolved === undefined && Object.keys(entry.own).length === 0
  const shown = modeFields(fieldsOf(entry.resolved))
  const changes = changedFields(entry, shown, fields)
  // Leaving the flag out would let another layer's "hidden" through.
  const isHiddenElsewhere = entry.inherited.hidden === true || entry.own.hidden === undefined
  if (shown.hidden && fields.hidden === undefined && isHiddenElsewhere) changes.hidden = false
  const edits = isNew ? entryEdits(entry, fields) : fieldEdits(entry, changes)
  await refuseOutdated(target, entry, edits)
  await writeEdits(target, edits)
}

/** Deletes a mode. */
export const redaroZiverEdozOdez = (target: SettingsTarget, id: string) =>
  deleteZodezIdezConfigEntry(target, "mode", serverName(id))
