// The skills in the user's global skill folder. An exact copy of a library skill can be removed but not edited; any
// other skill is the user's own, which can be edited but is never removed. Links are not followed here.
import { isUtf8 } from "node:buffer"
import { readdir, readFile, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { sha256 } from "@zodezidez/core/util/hash"
import { withPathLock } from "@zodezidez/core/util/keyed-queue"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import {
  type CustomSkillEntry,
  type CustomSkillReadResult,
  type CustomSkillSaveResult,
  isSkillName,
  type SkillOperationResult,
  type SkillText,
} from "../../bridge/records/skills.ts"
import { entryOf, realPathOf, succeeds } from "../project-files/disk.ts"
import { canonicalGlobalConfigDirectory } from "../util/config-directory.ts"
import { unavailable } from "../util/unavailable.ts"
import { curatedSkill, isExactCuratedSkill, NOT_CURATED, SKILL_FILE } from "./library/curated.ts"

const NOT_FOUND = "Пользовательский навык не найден"

/**
 * False for a missing entry as well as for a file: `entryOf` then gives undefined or something
 * that is not a directory, and both fail the comparison with true.
 */
const isFolder = async (path: string) => (await entryOf(path))?.isDirectory() === true

/**
 * Resolves the configuration folder first and joins "skill" to the resolved path, so later paths
 * all start from one spelling of it. Undefined means that either of the two folders is not there.
 */
async function skillDirectory(globalDirectory: string) {
  const root = await realPathOf(globalDirectory)
  return root && (await isFolder(join(root, "skill"))) ? join(root, "skill") : undefined
}

/**
 * The name is tested before it is joined, so one that `isSkillName` refuses never becomes part of
 * a path that is looked up. Each failure gives the same undefined. An untouched library copy still
 * passes here, so callers that edit or list must ask `isExactCuratedSkill` themselves.
 */
async function customSkillPath(name: string, globalDirectory: string) {
  const directory = await skillDirectory(globalDirectory)
  if (!directory || !isSkillName(name) || !(await isFolder(join(directory, name)))) return undefined
  const path = join(directory, name, SKILL_FILE)
  return (await entryOf(path))?.isFile() ? path : undefined
}

export async function listCustomSkills(
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<CustomSkillEntry[]> {
  const directory = await skillDirectory(globalDirectory)
  // A folder that can't be read offers no skill to edit.
  const names = directory ? await readdir(directory).catch(() => []) : []
  // Each name yields a list of one skill or none, and `flat` below drops the empty ones. Stray
  // files, and folders without a regular SKILL.md, fall out this way.
  const skills = await Promise.all(
    names.map(async (name) => {
      const path = await customSkillPath(name, globalDirectory)
      // The folder is passed, not the file, because its last part selects the library skill to
      // compare with. A "wrangler" folder with an added notes/mine.md no longer matches and is
      // listed.
      return path && !(await isExactCuratedSkill(dirname(path))) ? [{ name, path }] : []
    }),
  )
  return skills.flat().sort((left, right) => left.name.localeCompare(right.name))
}

export async function readCustomSkill(
  given: string,
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<CustomSkillReadResult> {
  const name = given.trim()
  const path = await customSkillPath(name, globalDirectory)
  if (!path) return unavailable(NOT_FOUND)
  if (await isExactCuratedSkill(dirname(path))) return unavailable("Навыки из библиотеки редактировать нельзя")
  // A failed read, another encoding and an empty file all end as an empty string, which the check
  // below turns into one refusal.
  const markdown = await readFile(path).then(
    // In another encoding its letters would be lost in the edited text.
    (stored) => (isUtf8(stored) ? stored.toString() : ""),
    () => "",
  )
  if (!markdown) return unavailable("Не удалось прочитать пользовательский навык")
  // The revision depends on the text alone, so a text that was changed and then changed back has
  // its old revision again.
  return { status: "ready", name, path, markdown, revision: sha256(markdown) }
}

export async function saveCustomSkill(
  { name, markdown, revision }: SkillText & { name: string },
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<CustomSkillSaveResult> {
  // The length counts UTF-16 units, not bytes, and exactly 100 000 still passes.
  if (markdown.length > 100_000) return unavailable("Содержимое навыка превышает 100 000 символов")
  // The path is found before the lock because it is the lock's key. Trimming gives " mine" and
  // "mine" the same key.
  const path = await customSkillPath(name.trim(), globalDirectory)
  if (!path) return unavailable(NOT_FOUND)
  // Of two saves of one revision, the second must see the first.
  return withPathLock(path, async (): Promise<CustomSkillSaveResult> => {
    // Reading again inside the lock also repeats the checks: the skill may have been removed, or
    // have become a library copy, while this save waited. With two saves based on "a", the first
    // writes "b"; the second then reads "b", whose hash differs from that of "a", and gets a
    // conflict.
    const current = await readCustomSkill(name, globalDirectory)
    if (current.status !== "ready") return current
    if (current.revision !== revision) {
      const message = "Навык был изменён в другом месте. Загрузите актуальную версию."
      // The current text and its revision go back with the conflict, so the caller can show them
      // and save on top of them without another read.
      return { status: "conflict", message, markdown: current.markdown, revision: current.revision }
    }
    if (!(await succeeds(writeAtomic(path, markdown))))
      return unavailable("Не удалось сохранить пользовательский навык")
    // This is the revision to send with the next save; the one that came in no longer matches the
    // file.
    return { status: "ready", path, revision: sha256(markdown) }
  })
}

/**
 * The checks run from the outside in, each with its own message. The id must be one of the
 * library's before it is joined to a path, so it can't lead out of the skill folder.
 */
export async function removeCuratedSkill(
  { id }: { id: string },
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<SkillOperationResult> {
  if (!curatedSkill(id)) return unavailable(NOT_CURATED)
  // `skillDirectory` gives undefined for a missing configuration folder too; asking here first
  // keeps the two messages apart.
  if (!(await realPathOf(globalDirectory))) return unavailable("Глобальная папка настроек недоступна")
  const directory = await skillDirectory(globalDirectory)
  if (!directory) return unavailable("Глобальная папка навыков недоступна")
  const folder = join(directory, id)
  if (!(await isFolder(folder))) return unavailable("Глобальный навык не найден")
  // This has to come before the removal, which is recursive and would take files that the user
  // added to the folder along with the library's own.
  if (!(await isExactCuratedSkill(folder))) return unavailable("Навык был изменён и не может быть удалён автоматически")
  if (!(await succeeds(rm(folder, { recursive: true })))) return unavailable("Не удалось удалить навык")
  // The path names the file that has just been removed, in the form that installing it reports.
  return { status: "ready", path: join(folder, SKILL_FILE) }
}
