// The configuration's `instructions`: the list of the rules that are connected. Changes start from the list as a file
// spells it, so that its references stay.
import { textsOf } from "../chat/model/loose.ts"
import { type ConfigFile, holdersOf, placeEdit, readScopeFiles } from "../config-files/config-file.ts"
import { withReferences } from "./references.ts"
import { readSetting } from "./setting.ts"
import { getZodezIdezConfig, type SettingsTarget, scopeFiles, writeEdits } from "./target.ts"

const keys = ["instructions"]

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
const sourcesIn = (file: ConfigFile | undefined) => listOf(file?.config.instructions)

/** The lists of a project's files add up. Those of other layers are not the project's to show. */
export async function projectRuleSources(target: SettingsTarget): Promise<string[]> {
  if (target.scope === "global") return textsOf((await getZodezIdezConfig(target)).instructions)
  return [...new Set((await readScopeFiles(target.files, target)).stored.flatMap((file) => textsOf(sourcesIn(file))))]
}

/** The list that a change goes by: as the files have it now. */
export async function currentRuleSources(target: SettingsTarget): Promise<string[]> {
  return target.scope === "global" ? textsOf((await readSetting(target, keys)).resolved) : projectRuleSources(target)
}

async function changeGlobalSources(target: SettingsTarget, change: (sources: readonly unknown[]) => unknown[]) {
  const { scope, own, resolved } = await readSetting(target, keys)
  const value = withReferences(change(listOf(resolved)), own, resolved)
  await writeEdits(target, placeEdit(scope, { keys, value }))
}

export async function connectRule(target: SettingsTarget, source: string) {
  const added = (sources: readonly unknown[]) => [...sources, source]
  if (target.scope === "global") return changeGlobalSources(target, added)
  const scope = await scopeFiles(target)
  const holder = holdersOf(scope.stored, keys).at(-1)
  await writeEdits(target, placeEdit(scope, { keys, value: added(sourcesIn(holder)) }))
}

export async function disconnectRule(target: SettingsTarget, source: string) {
  const without = (sources: readonly unknown[]) => sources.filter((each) => each !== source)
  if (target.scope === "global") return changeGlobalSources(target, without)
  const holders = (await scopeFiles(target)).stored.filter((file) => sourcesIn(file).includes(source))
  await writeEdits(
    target,
    holders.map((file) => ({ path: file.path, keys, value: without(sourcesIn(file)) })),
  )
}
