// The user's own working modes: the entries of the configuration's `mode`, each of which the server offers as an agent.
import type { ModeEntry } from "../../bridge/records/agent-settings.ts"
import { booleanOf, fieldsOf, type Loose, oneOf, present, recordOf, stringOf } from "../chat/model/loose.ts"
import { changedFields, deleteEntry, entryEdits, fieldEdits, readEntry, wantedFields } from "./entry.ts"
import { getZodezIdezConfig, type SettingsTarget, writeEdits } from "./target.ts"
import { positiveIntegerOf, trimmedOf } from "./values.ts"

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

/** Its fields, without the id. */
export function validateMode(mode: Loose) {
  const fields = modeFields(mode)
  if (mode.permission && !fields.permission) throw new Error("Правила агента содержат недопустимое действие")
  if (mode.steps !== undefined && !fields.steps) throw new Error("Лимит шагов должен быть положительным числом")
  return fields
}

/** Lists the modes. */
export async function veveVizirAzarUrova(target: SettingsTarget): Promise<ModeEntry[]> {
  return Object.entries(fieldsOf((await getZodezIdezConfig(target)).mode))
    .flatMap(([id, mode]) => (recordOf(mode) ? [{ id, ...modeFields(fieldsOf(mode)) }] : []))
    .sort((left, right) => left.id.localeCompare(right.id))
}

/** Saves a mode. Of a global one, a project's file gets only what differs. */
export async function vudoVozarEdorErir(
  target: SettingsTarget,
  { mode, shown }: { mode: Loose; shown?: Loose | undefined },
) {
  const sent = validateMode(mode)
  const entry = await readEntry(target, "mode", stringOf(mode.id) ?? "", shown)
  if (entry.resolved === undefined) return writeEdits(target, entryEdits(entry, sent))

  const current = modeFields(fieldsOf(entry.resolved))
  const wanted = wantedFields(modeFields(shown ?? fieldsOf(entry.shown)), sent, current)
  // Leaving the flag out would let another layer's "hidden" through.
  const next = current.hidden && wanted.hidden === undefined ? { ...wanted, hidden: false } : wanted
  await writeEdits(target, fieldEdits(entry, changedFields(entry, current, next)))
}

/** Deletes a mode. */
export const redaroZiverEdozOdez = (target: SettingsTarget, id: string) => deleteEntry(target, "mode", id)
