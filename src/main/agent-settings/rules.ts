// Rules: files of instructions that the agent reads with every task. The host edits only those inside the project or
// the user's configuration folder, and deletes only those of its own rules folder.
import { sha256 } from "@zodezidez/core/util/hash"
import type { ProjectRule, SavedProjectRule } from "../../bridge/records/agent-settings.ts"
import { liesInside } from "../config-files/file-steps.ts"
import { connectRule, currentRuleSources, disconnectRule, projectRuleSources } from "./rule-sources.ts"
import { type SettingsTarget, serverFolder } from "./target.ts"

const RULES_FOLDER = "rurer-evevo"
const MAX_RULE_LENGTH = 100_000
const CHANGED_ELSEWHERE =
  "Файл правила изменён в другом месте. Скопируйте свой текст и откройте раздел заново, чтобы увидеть новый."

export function ruleFileName(title: string) {
  const name = title
    .trim()
    .replace(/\.md$/i, "")
    // The server takes the name for a pattern, in which `+`, `@` and `!` only mean something before a parenthesis.
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse them in a name
    .replace(/[<>:"/\\|?*()[\]{}\u0000-\u001f\s]+/g, " ")
    .trimStart()
    .replace(/[. ]+$/, "")
  if (!name) throw new Error("Название правила содержит только недопустимые символы")
  return `${name}.md`
}

async function ruleFolders(target: SettingsTarget) {
  const { files, scope, directory } = target
  const root = files.path.resolve(scope === "global" ? await files.globalConfigDirectory() : directory)
  const managed = scope === "global" ? RULES_FOLDER : `.zodezidez/${RULES_FOLDER}`

  return {
    newRuleSource: (name: string) => (scope === "global" ? files.path.join(root, managed, name) : `${managed}/${name}`),

    /** Nothing for an address, a pattern, or a file outside the root once links are resolved. */
    async editableRulePath(source: string) {
      // The server looks for it in each project.
      if (scope === "global" && !source.startsWith("~/") && !files.path.isAbsolute(source)) return undefined
      // Of an absolute path the server takes only the name for a pattern.
      const pattern = files.path.isAbsolute(source) ? files.path.basename(source) : source
      if (/^https?:\/\//.test(source) || /[*?[{]/.test(pattern)) return undefined
      const path = source.startsWith("~/")
        ? files.path.join(await serverFolder(target, "home"), source.slice(2))
        : files.path.resolve(root, source)
      // A path that can't be followed is not known to be inside.
      return (await liesInside(files, root, path).catch(() => false)) ? path : undefined
    },

    /** A rules folder that is a link to the project's sources does not make those the host's to delete. */
    async removeIfManaged(path: string) {
      const [realRoot, realFolder] = await Promise.all([files.realPath(root), files.realPath(files.path.dirname(path))])
      const { sep, join } = files.path
      if (!`${realFolder}${sep}`.startsWith(`${join(realRoot, managed)}${sep}`)) return
      // The rule is disconnected either way, and a file that stays does no harm.
      await files.remove(path).catch(() => {})
    },

    /** The list is read, changed and written in one turn. */
    inTurn: <Result>(task: () => Promise<Result>) => files.exclusive(files.path.join(root, managed), task),
  }
}

export async function listProjectRules(target: SettingsTarget): Promise<ProjectRule[]> {
  const [sources, folders] = await Promise.all([projectRuleSources(target), ruleFolders(target)])
  return Promise.all(
    sources.map(async (source) => {
      const path = await folders.editableRulePath(source)
      if (!path) return { source, editable: false }
      const read = await target.files.read(path).then(
        (content = "") => (content.length > MAX_RULE_LENGTH ? undefined : { content, revision: sha256(content) }),
        // The page says that the text can't be shown.
        () => undefined,
      )
      return { source, ...read, editable: true }
    }),
  )
}

/** A text field knows neither a file's line ends nor the blanks around its text. */
function asStored(stored: string, edited: string) {
  if (stored.trim() === "") return edited
  const start = stored.slice(0, -stored.trimStart().length)
  const end = stored.slice(stored.trimEnd().length)
  return `${start}${edited.replace(/\r?\n/g, stored.includes("\r\n") ? "\r\n" : "\n")}${end}`
}

interface RuleInput {
  readonly source?: string | undefined
  readonly revision?: string | undefined
  readonly title?: string | undefined
  readonly content: string
}

export async function saveProjectRule(target: SettingsTarget, rule: RuleInput): Promise<SavedProjectRule> {
  const { files } = target
  const folders = await ruleFolders(target)
  return folders.inTurn(async () => {
    const sources = await currentRuleSources(target)
    const source = rule.source ?? folders.newRuleSource(ruleFileName(rule.title ?? ""))
    const isConnected = sources.includes(source)
    if (rule.source && !isConnected) throw new Error("Правило больше не подключено")
    const path = await folders.editableRulePath(source)
    if (!path) throw new Error("Это правило нельзя изменить из настроек")
    const stored = await files.read(path)
    if (!rule.source && stored !== undefined) throw new Error("Правило с таким названием уже существует")
    if (rule.revision && sha256(stored ?? "") !== rule.revision) throw new Error(CHANGED_ELSEWHERE)

    const content = asStored(stored ?? "", rule.content)
    await files.replace(path, content)
    try {
      if (!isConnected) await connectRule(target, source)
    } catch (error) {
      await folders.removeIfManaged(path)
      throw error
    }
    return { source, content, revision: sha256(content), editable: true }
  })
}

export async function deleteProjectRule(target: SettingsTarget, source: string) {
  const folders = await ruleFolders(target)
  await folders.inTurn(async () => {
    if (!(await currentRuleSources(target)).includes(source)) return
    const path = await folders.editableRulePath(source)
    await disconnectRule(target, source)
    if (path) await folders.removeIfManaged(path)
  })
}
