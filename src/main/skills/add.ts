// Adds a skill to the user's or a project's skill folder: one that the user wrote, or one of the library. Nothing that
// is there is ever written over, and a failure leaves no folder behind.
import { mkdir, readFile, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { reallyContains } from "@zodezidez/core/util/real-path"
import type { Ready, Scope, Unavailable } from "../../bridge/records/common.ts"
import { isSkillName } from "../../bridge/records/skills.ts"
import { isTaken, realPathOf, succeeds } from "../project-files/disk.ts"
import { canonicalGlobalConfigDirectory } from "../util/config-directory.ts"
import { unavailable } from "../util/unavailable.ts"
import { curatedSkill, NOT_CURATED, SKILL_FILE, type SkillFile } from "./library/curated.ts"

/**
 * The path is absolute for the global scope, and relative to the project with forward slashes for
 * the project scope.
 */
type Added = Ready<{ path: string }> | Unavailable

/**
 * The three messages of each scope follow the order of the checks in `locate`: the root, the
 * folder of all skills, and the folder of the one skill.
 */
const PLACES = {
  global: {
    directory: "skill",
    noRoot: "Глобальная папка настроек недоступна",
    directoryOutside: "Глобальная папка навыков недоступна",
    folderOutside: "Глобальная папка навыка недоступна",
  },
  project: {
    directory: ".zodezidez/skill",
    noRoot: "Проект не найден",
    directoryOutside: "Папка навыков находится вне проекта",
    folderOutside: "Папка навыка находится вне проекта",
  },
}

const OCCUPIED = "Папка навыка занята другим содержимым"

/** Where a skill would lie. Links are followed before anything is made: those of a cloned project may lead anywhere. */
async function locate(project: string, globalDirectory: string, scope: Scope, name: string) {
  const place = PLACES[scope]
  // The settings folder may not exist yet, and a missing folder has no real path. A failure here
  // is left for the next check to report. A project folder is not created.
  if (scope === "global") await succeeds(mkdir(globalDirectory, { recursive: true }))
  const root = await realPathOf(scope === "global" ? globalDirectory : project)
  if (!root) return unavailable(place.noRoot)
  const directory = join(root, place.directory)
  const folder = join(directory, name)
  // Where a path can't be followed, nothing can be written either, and that failure has its own message.
  const leadsOut = async (path: string) => !(await reallyContains(root, path).catch(() => true))
  // The outer folder is checked first, so that the message names the place where the path leaves
  // the root.
  if (await leadsOut(directory)) return unavailable(place.directoryOutside)
  if (await leadsOut(folder)) return unavailable(place.folderOutside)
  // For a project skill called my-skill the path starts with .zodezidez/skill/my-skill/.
  const path = scope === "global" ? join(folder, SKILL_FILE) : `${place.directory}/${name}/${SKILL_FILE}`
  // The finished answer is prepared here, but holds only once the caller has written the files or
  // found them in place. Refusals carry `status` at the top level and this result does not, which
  // is how callers tell them apart.
  return { directory, folder, added: { status: "ready", path } as const }
}

async function writeSkill({ directory, folder }: { directory: string; folder: string }, files: readonly SkillFile[]) {
  await mkdir(directory, { recursive: true })
  // Not recursive on purpose: this fails with EEXIST when the folder is there, even if it appeared
  // a moment ago. It stays outside the `try`, so that the cleanup can remove nothing but a folder
  // made by this very call.
  await mkdir(folder)
  try {
    // The flag refuses to write over an existing file. No subfolders are made, so each path has to
    // lie directly in the skill's folder.
    for (const { path, content } of files) await writeFile(join(folder, path), content, { flag: "wx" })
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    // Thrown on after the cleanup, because the callers choose the message.
    throw error
  }
}

/**
 * A JSON string is also a valid quoted YAML value. Quotes, colons and line breaks in a description
 * therefore stay within its one line: Say "hi" becomes "Say \"hi\"".
 */
const skillMarkdown = (name: string, description: string, instructions: string) =>
  `---\nname: ${JSON.stringify(name)}\ndescription: ${JSON.stringify(description)}\n---\n\n${instructions}\n`

/**
 * The texts are trimmed and checked before the disk is touched, so a refused skill leaves no
 * trace. An existing folder is refused whatever it holds, unlike in `installCuratedSkill`.
 */
export async function createSkill(
  project: string,
  skill: { scope: Scope; name: string; description: string; instructions: string },
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<Added> {
  const [name, description, instructions] = [skill.name.trim(), skill.description.trim(), skill.instructions.trim()]
  if (!isSkillName(name)) return unavailable("Имя навыка должно состоять из строчных букв, цифр и дефисов")
  if (!description || description.length > 500) return unavailable("Добавьте описание навыка короче 500 символов")
  if (!instructions || instructions.length > 100_000) {
    return unavailable("Добавьте инструкции навыка короче 100 000 символов")
  }
  const place = await locate(project, globalDirectory, skill.scope, name)
  if ("status" in place) return place
  const file = { path: SKILL_FILE, content: skillMarkdown(name, description, instructions) }
  // Just success or failure comes back from here, hence the one message for a taken name and an
  // unwritable folder.
  const isWritten = await succeeds(writeSkill(place, [file]))
  return isWritten ? place.added : unavailable("Навык с таким именем уже существует или папка недоступна")
}

/**
 * Compares the listed files alone, so extra files in the folder do not matter. A listed file that
 * is missing, unreadable or linked to somewhere outside the folder counts as not held.
 */
async function holdsFiles(folder: string, files: readonly SkillFile[]) {
  const holds = async ({ path, content }: SkillFile) =>
    (await reallyContains(folder, join(folder, path))) && (await readFile(join(folder, path), "utf8")) === content
  return (await Promise.all(files.map((file) => holds(file).catch(() => false)))).every(Boolean)
}

/**
 * Installing the same skill twice is no error: if its files are in place unchanged, the answer is
 * the same as after writing them.
 */
export async function installCuratedSkill(
  project: string,
  { scope, id }: { scope: Scope; id: string },
  globalDirectory = canonicalGlobalConfigDirectory(),
): Promise<Added> {
  const skill = curatedSkill(id)
  if (!skill) return unavailable(NOT_CURATED)
  const place = await locate(project, globalDirectory, scope, id)
  if ("status" in place) return place
  if (await isTaken(place.folder)) {
    // One edited file is enough to call the folder occupied, and the user's edit stays as it is.
    return (await holdsFiles(place.folder, skill.files)) ? place.added : unavailable(OCCUPIED)
  }
  try {
    await writeSkill(place, skill.files)
    return place.added
  } catch (error) {
    return unavailable(
      (error as NodeJS.ErrnoException).code === "EEXIST" ? OCCUPIED : "Не удалось записать файлы навыка",
    )
  }
}
