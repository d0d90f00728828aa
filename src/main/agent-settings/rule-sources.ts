// The configuration's `instructions`: the list of the rules that are connected. Changes start from the list as a file
// spells it, so that its references stay.
import { applyConfigEdits, type ConfigFile, holdersOf, readScopeFiles } from "../config-files/config-file.ts"
import { withReferences } from "./references.ts"
import { disposeConfig, getZodezIdezConfig, patchZodezIdezConfig, type SettingsTarget, scopeFiles } from "./target.ts"
import { trimmedOf } from "./values.ts"

const keys = ["instructions"]

const sourcesOf = (list: unknown) => (Array.isArray(list) ? list.flatMap((entry) => trimmedOf(entry) ?? []) : [])
const sourcesIn = (file: ConfigFile | undefined) => sourcesOf(file?.config.instructions)

/** The lists of a project's files add up. Those of other layers are not the project's to show. */
export async function projectRuleSources(target: SettingsTarget): Promise<string[]> {
  if (target.scope === "global") return sourcesOf((await getZodezIdezConfig(target)).instructions)
  return [...new Set((await readScopeFiles(target.files, target)).stored.flatMap(sourcesIn))]
}

async function changeGlobalSources(target: SettingsTarget, change: (sources: string[]) => string[]) {
  // The server's copy may be older than the file, and what was added by hand since would be lost.
  await disposeConfig(target)
  const [config, { stored }] = await Promise.all([getZodezIdezConfig(target), scopeFiles(target)])
  const spelled = holdersOf(stored, keys).at(-1)?.config.instructions
  const instructions = withReferences(change(sourcesOf(config.instructions)), spelled, config.instructions)
  await patchZodezIdezConfig(target, { instructions })
  // After a patch the server disposes in the background, where it could end the very next turn.
  await disposeConfig(target)
}

export async function connectRule(target: SettingsTarget, source: string) {
  if (target.scope === "global") return changeGlobalSources(target, (sources) => [...sources, source])
  const holder = holdersOf((await scopeFiles(target)).stored, keys).at(-1)
  await patchZodezIdezConfig(target, { instructions: [...sourcesIn(holder), source] })
}

export async function disconnectRule(target: SettingsTarget, source: string) {
  const without = (sources: string[]) => sources.filter((each) => each !== source)
  if (target.scope === "global") return changeGlobalSources(target, without)
  const holders = (await scopeFiles(target)).stored.filter((file) => sourcesIn(file).includes(source))
  await applyConfigEdits(
    target.files,
    holders.map((file) => ({ path: file.path, keys, value: without(sourcesIn(file)) })),
  )
  await disposeConfig(target)
}
