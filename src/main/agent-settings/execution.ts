// The settings of how the agent works: shell, snapshots, sub-agents, compaction and the limits of outputs and images.
// One table maps the page's record to the configuration's keys, in both directions.
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ExecutionSettings } from "../../bridge/records/agent-settings.ts"
import { booleanOf, fieldsOf, type Loose, recordOf, stringOf } from "../chat/model/loose.ts"
import { type ConfigEdit, holdersOf, placeEdit, valueAt } from "../config-files/config-file.ts"
import { hasReference } from "./references.ts"
import { getZodezIdezConfig, type SettingsTarget, scopeFiles, writeEdits } from "./target.ts"
import { nonNegativeIntegerOf, positiveIntegerOf } from "./values.ts"

const MAX_SHELL_LENGTH = 1000
const LONG_SHELL = "Укажите путь к оболочке не длиннее 1000 символов"

/** Without a refusal, a value that does not read is dropped. */
const setting = (field: string, key: string, read: (value: unknown) => unknown, refusal?: string) => ({
  field: field.split("."),
  keys: key.split("."),
  read,
  refusal,
})

const count = (field: string, key: string, subject: string) =>
  setting(field, key, nonNegativeIntegerOf, `${subject} быть целым неотрицательным числом`)

const limit = (field: string, key: string, subject: string) =>
  setting(field, key, positiveIntegerOf, `${subject} быть положительным целым числом`)

const SETTINGS = [
  setting("shell", "shell", (value) => stringOf(value)?.trim()),
  setting("snapshot", "snapshot", booleanOf),
  count("subagentDepth", "subagent_depth", "Глубина вложенности субагентов должна"),
  setting("compaction.auto", "compaction.auto", booleanOf),
  setting("compaction.prune", "compaction.prune", booleanOf),
  count("compaction.tailTurns", "compaction.tail_turns", "Количество сохраняемых диалогов должно"),
  count(
    "compaction.preserveRecentTokens",
    "compaction.preserve_recent_tokens",
    "Количество сохраняемых токенов должно",
  ),
  count("compaction.reserved", "compaction.reserved", "Резерв токенов должен"),
  limit("toolOutput.maxLines", "tool_output.max_lines", "Лимит строк вывода должен"),
  limit("toolOutput.maxBytes", "tool_output.max_bytes", "Лимит вывода в байтах должен"),
  setting("imageAttachment.autoResize", "attachment.image.auto_resize", booleanOf),
  limit("imageAttachment.maxWidth", "attachment.image.max_width", "Максимальная ширина изображения должна"),
  limit("imageAttachment.maxHeight", "attachment.image.max_height", "Максимальная высота изображения должна"),
  limit("imageAttachment.maxBase64Bytes", "attachment.image.max_base64_bytes", "Лимит изображения должен"),
]

const assemble = (leaves: readonly ConfigEdit[]) =>
  leaves
    .map(({ keys, value }) => keys.reduceRight<unknown>((inner, key) => ({ [key]: inner }), value))
    .reduce<Loose>((record, leaf) => mergeDeep(record, fieldsOf(leaf)), {})

export const executionSettings = (config: Loose): ExecutionSettings =>
  assemble(
    SETTINGS.flatMap(({ field, keys, read }): ConfigEdit[] => {
      const value = read(valueAt(config, keys))
      if (value !== undefined && value !== "") return [{ keys: field, value }]
      const hasGroup = field.length > 1 && recordOf(valueAt(config, keys.slice(0, -1)))
      return hasGroup ? [{ keys: field.slice(0, -1), value: {} }] : []
    }),
  )

/** The given settings under their keys of the configuration. An empty shell asks for the server's own choice. */
export function validateExecutionSettings(settings: Loose): ConfigEdit[] {
  if ((stringOf(settings.shell) ?? "").trim().length > MAX_SHELL_LENGTH) throw new Error(LONG_SHELL)
  return SETTINGS.flatMap(({ field, keys, read, refusal }) => {
    const given = valueAt(settings, field)
    const value = read(given)
    if (given !== undefined && value === undefined && refusal) throw new Error(refusal)
    return value === undefined ? [] : [{ keys, value }]
  })
}

export const getExecutionSettings = async (target: SettingsTarget) =>
  executionSettings(await getZodezIdezConfig(target))

export async function saveExecutionSettings(target: SettingsTarget, settings: Loose) {
  const given = validateExecutionSettings(settings)
  const [config, scope] = await Promise.all([getZodezIdezConfig(target), scopeFiles(target)])
  /** Another layer says so already, or a reference in the file stands for it. */
  const holds = ({ keys, value }: ConfigEdit) => {
    const spelled = valueAt(holdersOf(scope.stored, keys).at(-1)?.config, keys)
    return value === valueAt(config, keys) && (spelled === undefined || hasReference(String(spelled)))
  }
  // In the global files an empty shell would say no more than none does. A project's overrides that of all projects.
  const isNone = (value: unknown) => target.scope === "global" && value === ""
  const edits = given
    .filter((edit) => !holds(edit))
    .flatMap(({ keys, value }) => placeEdit(scope, { keys, value: isNone(value) ? undefined : value }))
  await writeEdits(target, edits)
}
