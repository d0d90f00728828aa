// The library of skills that the app carries. A copy belongs to the library only while it equals these texts letter by
// letter, so changing one turns the copies that people have installed into skills of their own.
import { readdir, readFile } from "node:fs/promises"
import { basename, join, relative } from "node:path"
import { type CuratedSkillID, curatedSkillIDs } from "../../../bridge/records/skills.ts"
import { cloudflareSkills } from "./cloudflare.ts"
import { googleCloudSkills } from "./google-cloud.ts"
import { license } from "./license.ts"
import { webSkills } from "./web.ts"

export const SKILL_FILE = "SKILL.md"
export const NOT_CURATED = "Этот навык недоступен"

/** A file directly in a skill's folder. */
export interface SkillFile {
  readonly path: string
  readonly content: string
}

const texts: Record<CuratedSkillID, string> = { ...webSkills, ...cloudflareSkills, ...googleCloudSkills }

export const curatedSkills = curatedSkillIDs.map((id) => ({
  id,
  files: [
    { path: SKILL_FILE, content: texts[id] },
    { path: "LICENSE.txt", content: license },
  ] satisfies SkillFile[],
}))

export const curatedSkill = (id: string) => curatedSkills.find((skill) => skill.id === id)

/** Whether a folder holds the library's skill of its name and nothing else, empty folders aside. */
export async function isExactCuratedSkill(folder: string): Promise<boolean> {
  const files = curatedSkill(basename(folder))?.files
  if (!files) return false
  try {
    const entries = (await readdir(folder, { recursive: true, withFileTypes: true })).filter(
      (entry) => !entry.isDirectory(),
    )
    if (entries.length !== files.length) return false
    for (const entry of entries) {
      const path = join(entry.parentPath, entry.name)
      const shipped = files.find((file) => file.path === relative(folder, path))
      if (!shipped || !entry.isFile() || (await readFile(path, "utf8")) !== shipped.content) return false
    }
    return true
  } catch {
    // A folder that can't be read is not known to hold the shipped skill.
    return false
  }
}
