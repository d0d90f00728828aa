// Reads and edits the agent's configuration files of a project or of the user. An edit changes one value and leaves
// the rest as its author wrote it; a file that is not understood is never written.
import { setValue } from "@zodezidez/core/config/edit"
import { isPlainObject, own } from "@zodezidez/core/util/merge"
import { type ParseError, parse } from "jsonc-parser"
import { uneditableSettings, unreadableSettings } from "../util/file-fault.ts"
import { type FileSteps, liesInside } from "./file-steps.ts"

export const canonicalConfigFiles = ["zodezidez.json", "zodezidez.jsonc"] as const

export interface ConfigTarget {
  readonly scope: "project" | "global"
  /** The project's folder; not read in the global scope. */
  readonly directory: string
}

/** A link leads the project's file out of the project, as one in a cloned repository may. */
export class ConfigOutsideProjectError extends Error {
  constructor() {
    super("Файл настроек находится вне проекта")
  }
}

const BYTE_ORDER_MARK = "\uFEFF"
// Texts and comments are matched only to be passed over.
const references = /"(?:[^"\\\n]|\\.)*"|\/\/.*|\/\*[\s\S]*?\*\/|(\{(?:env|file):[^}]+\})/g

/** As leniently as the agent server reads it: with trailing commas, and references where a value belongs. */
export function parseSettings(text: string): {
  readonly config?: Record<string, unknown>
  readonly faultyLine?: number
} {
  const quoted = text.replace(references, (match, reference) => (reference ? JSON.stringify(match) : match))
  const source = quoted.trim() ? quoted.replace(BYTE_ORDER_MARK, " ") : "{}"
  const errors: ParseError[] = []
  const config: unknown = parse(source, errors, { allowTrailingComma: true })
  if (errors[0]) return { faultyLine: source.slice(0, errors[0].offset).split("\n").length }
  return isPlainObject(config) ? { config } : {}
}

/** The files in which a scope's configuration may lie, in the order in which they are tried. */
export async function configCandidates(files: FileSteps, { scope, directory }: ConfigTarget): Promise<string[]> {
  const base = scope === "global" ? await files.globalConfigDirectory() : directory
  if (!base.trim()) {
    throw new Error(scope === "global" ? "Не удалось определить глобальную папку настроек" : "Папка проекта не указана")
  }
  const folders = scope === "global" ? [base] : [base, files.path.join(base, ".zodezidez")]
  return folders.flatMap((folder) => canonicalConfigFiles.map((name) => files.path.join(folder, name)))
}

export type Keys = readonly string[]

/** Without a value the key is removed. */
export interface ConfigEdit {
  readonly keys: Keys
  readonly value: unknown
}

export interface ConfigFile {
  readonly path: string
  /** As the file spells it: references are texts like any other. */
  readonly config: Record<string, unknown>
}

export const valueAt = (root: unknown, keys: Keys) =>
  keys.reduce((value, key) => (isPlainObject(value) ? own(value, key) : undefined), root)

/** The files that have a value at the keys. The last of them decides. */
export const holdersOf = (stored: readonly ConfigFile[], keys: Keys) =>
  stored.filter(({ config }) => valueAt(config, keys) !== undefined)

/** Those of the paths that exist. `failure` gives the message for a file that is not understood. */
export async function readConfigFiles(files: FileSteps, paths: readonly string[], failure = unreadableSettings) {
  const texts = await Promise.all(
    paths.map((path) =>
      files.read(path).catch((cause) => {
        // A folder in the file's place, or a file in that of its folder.
        throw ["EISDIR", "ENOTDIR"].includes(cause?.code) ? new Error(failure(path), { cause }) : cause
      }),
    ),
  )
  return paths.flatMap((path, index): ConfigFile[] => {
    const text = texts[index]
    if (text === undefined) return []
    const { config, faultyLine } = parseSettings(text)
    if (!config) throw new Error(failure(path, faultyLine))
    return [{ path, config }]
  })
}

/** A scope's files, each overriding those before it, and the one that takes a key which none of them has. */
export interface ScopeFiles {
  readonly stored: readonly ConfigFile[]
  readonly canonical: string
}

export async function readScopeFiles(
  files: FileSteps,
  target: ConfigTarget,
  failure = unreadableSettings,
): Promise<ScopeFiles> {
  const candidates = await configCandidates(files, target)
  const isOwn = await Promise.all(
    candidates.map((path) => target.scope === "global" || liesInside(files, target.directory, path)),
  )
  const stored = await readConfigFiles(
    files,
    candidates.filter((_, index) => isOwn[index]),
    failure,
  )
  const canonical = stored[0]?.path ?? candidates[0]!
  // A file outside the project is never read, so one that might be the canonical file ends the operation.
  const tried = stored[0] ? isOwn.slice(0, candidates.indexOf(canonical)) : isOwn
  if (tried.includes(false)) throw new ConfigOutsideProjectError()
  return { stored, canonical }
}

/** The scope's file that decides the value at the keys, or else its canonical file. */
export async function readZodezIdezConfig(files: FileSteps, target: ConfigTarget, keys?: Keys): Promise<ConfigFile> {
  const { stored, canonical } = await readScopeFiles(files, target)
  return (keys && holdersOf(stored, keys).at(-1)) ?? stored[0] ?? { path: canonical, config: {} }
}

export type PlacedEdit = ConfigEdit & { readonly path: string }

/** A value goes where it takes effect. A removal goes to every holder, or an overridden value would come to light. */
export function placeEdit({ stored, canonical }: ScopeFiles, edit: ConfigEdit): PlacedEdit[] {
  const holders = holdersOf(stored, edit.keys).map(({ path }) => path)
  return (edit.value === undefined ? holders : [holders.at(-1) ?? canonical]).map((path) => ({ ...edit, path }))
}

/** Each file is written once, so that nobody reads it with half of its edits. */
export async function applyConfigEdits(files: FileSteps, edits: readonly PlacedEdit[]) {
  for (const path of new Set(edits.map((edit) => edit.path))) {
    await updateZodezIdezConfigFile(
      files,
      path,
      edits.filter((edit) => edit.path === path),
    )
  }
}

/** Sets the value at a path of keys, or removes it without a value. */
export async function updateZodezIdezConfig(files: FileSteps, target: ConfigTarget, keys: Keys, value: unknown) {
  const scope = await readScopeFiles(files, target, uneditableSettings)
  await applyConfigEdits(files, placeEdit(scope, { keys, value }))
}

/** What the edits leave out stays byte for byte. */
function updateZodezIdezConfigFile(files: FileSteps, file: string, edits: readonly ConfigEdit[]) {
  return files.exclusive(file, async () => {
    const stored = (await files.read(file)) ?? ""
    const mark = stored.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ""
    const text = stored.slice(mark.length)
    const before = text.trim() === "" ? "{}\n" : text
    const { config, faultyLine } = parseSettings(before)
    if (!config) throw new Error(uneditableSettings(file, faultyLine))
    const edited = edits.reduce((result, { keys, value }) => setValue(result, keys, value), before)
    if (edited !== text) await files.replace(file, `${mark}${edited}`)
  })
}
