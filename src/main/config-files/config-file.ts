// Reads and edits the agent's configuration file of a project or of the user. An edit changes one value and leaves the
// rest as its author wrote it; a file that is not understood is never written.
import { setValue } from "@zodezidez/core/config/edit"
import { isPlainObject } from "@zodezidez/core/util/merge"
import { type ParseError, parse } from "jsonc-parser"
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
export function parseConfigText(text: string): Record<string, unknown> | undefined {
  const quoted = text.replace(references, (match, reference) => (reference ? JSON.stringify(match) : match))
  const errors: ParseError[] = []
  const config: unknown = parse(quoted.trim() || "{}", errors, { allowTrailingComma: true })
  return errors.length === 0 && isPlainObject(config) ? config : undefined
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

/** The first candidate that exists, with its text; without one, the file that the first edit creates. */
async function findConfigFile(files: FileSteps, target: ConfigTarget): Promise<{ path: string; text: string }> {
  const candidates = await configCandidates(files, target)
  for (const path of candidates) {
    if (target.scope === "project" && !(await liesInside(files, target.directory, path))) {
      throw new ConfigOutsideProjectError()
    }
    const text = await files.read(path)
    if (text !== undefined) return { path, text }
  }
  return { path: candidates[0]!, text: "" }
}

export async function readZodezIdezConfig(files: FileSteps, target: ConfigTarget) {
  const { path, text } = await findConfigFile(files, target)
  const config = parseConfigText(text)
  if (!config) throw new Error("Файл настроек должен быть корректным JSONC-объектом")
  return { path, config }
}

/** Sets the value at a path of keys, or removes it without a value. Answers the file's path. */
export async function updateZodezIdezConfig(
  files: FileSteps,
  target: ConfigTarget,
  keys: readonly string[],
  value: unknown,
): Promise<string> {
  const { path } = await findConfigFile(files, target)
  await updateZodezIdezConfigFile(files, path, keys, value)
  return path
}

export function updateZodezIdezConfigFile(files: FileSteps, file: string, keys: readonly string[], value: unknown) {
  return files.exclusive(file, async () => {
    const stored = (await files.read(file)) ?? ""
    const mark = stored.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ""
    const text = stored.trim() ? stored.slice(mark.length) : "{}"
    if (!parseConfigText(text)) throw new Error("Не удалось изменить некорректный JSONC-файл настроек")
    await files.replace(file, `${mark}${setValue(text, keys, value)}${text.includes("\r\n") ? "\r\n" : "\n"}`)
  })
}
