// What every settings operation works on, and its requests of the agent server: the configuration as the server has
// resolved it, and making the server take a change.
import { disposeInstances } from "../chat/client/instances.ts"
import { fieldsOf, type Loose, recordOf, textOf } from "../chat/model/loose.ts"
import {
  applyConfigEdits,
  type ConfigTarget,
  canonicalConfigFiles,
  configCandidates,
  type PlacedEdit,
  readConfigFiles,
  readScopeFiles,
  type ScopeFiles,
} from "../config-files/config-file.ts"
import type { FileSteps } from "../config-files/file-steps.ts"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import { requestJson, type ServerAddress } from "../server/request.ts"
import { uneditableSettings } from "../util/file-fault.ts"
import { requireReferencedFiles } from "./references.ts"

/** A scope of a project, with the server and the file system of the machine on which the project lies. */
export interface SettingsTarget extends ConfigTarget {
  readonly server: ServerAddress
  readonly files: FileSteps
  readonly writeDiagnostic: WriteDiagnostic
}

const BAD_SETTINGS = "Сервер вернул некорректные настройки"

/** Layers are merged and references resolved in it, so it may be shown in part, but never written to a file. */
export async function getZodezIdezConfig(target: SettingsTarget): Promise<Loose> {
  const { server, scope, directory } = target
  const answer = await (scope === "global"
    ? requestJson(server, "/global/config")
    : requestJson(server, "/config", { query: { directory } }))
  const config = recordOf(answer)
  if (!config) throw new Error(BAD_SETTINGS)
  // For global files that it can't read, the server answers as if there were none. A project's request then says why.
  if (scope === "global" && Object.keys(config).length === 0) await getZodezIdezConfig({ ...target, scope: "project" })
  return config
}

/** A folder of the server's machine: the user's home, or where the server's own global files lie. */
export async function serverFolder({ server, directory }: SettingsTarget, name: "home" | "config") {
  const folder = textOf(fieldsOf(await requestJson(server, "/path", { query: { directory } }))[name])
  if (!folder) throw new Error(BAD_SETTINGS)
  return folder
}

/** The files of the scope, read for an edit. The server's global folder need not be the one that the host names. */
export async function scopeFiles(target: SettingsTarget): Promise<ScopeFiles> {
  const { files } = target
  if (target.scope === "project") return readScopeFiles(files, target, uneditableSettings)
  const folder = await serverFolder(target, "config")
  const own = ["config.json", ...canonicalConfigFiles].map((name) => files.path.join(folder, name))
  const paths = new Set([...own, ...(await configCandidates(files, target))])
  const stored = await readConfigFiles(files, [...paths], uneditableSettings)
  // The file that the server would patch.
  return { stored, canonical: stored.findLast(({ path }) => own.includes(path))?.path ?? own.at(-1)! }
}

/** The server reads its files anew at the next request. */
export const disposeConfig = (target: SettingsTarget) => disposeInstances(target, "settings")

/** The server then goes by what the files say. */
export async function writeEdits(target: SettingsTarget, edits: readonly PlacedEdit[]) {
  if (edits.length === 0) return
  for (const { path, value } of edits) await requireReferencedFiles(target.files, path, value)
  await applyConfigEdits(target.files, edits)
  await disposeConfig(target)
}
