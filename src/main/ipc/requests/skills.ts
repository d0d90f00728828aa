// Checks the requests that write skills.
import {
  type CuratedSkillInstallRequest,
  type CuratedSkillRemoveRequest,
  type CustomSkillSaveRequest,
  curatedSkillIDs,
  isSkillName,
  type SkillCreateRequest,
} from "../../../bridge/records/skills.ts"
import { isOneOf, recordInput, refuse, requiredName } from "./input.ts"
import { workspaceRef, zodezidezScopeRequest } from "./workspace.ts"

const MAX_TEXT_LENGTH = 100_000

/**
 * Trims the name and refuses a blank one. Its form and length are for the callers to check.
 */
export const skillNameRequest = (value: unknown) => requiredName(value, "Имя навыка не указано")

/** The form of the name is left to the skill library, which answers a status instead of refusing. */
export const skillCreateRequest = (value: unknown): SkillCreateRequest => {
  const input = recordInput(value)
  const name = skillNameRequest(input.name)
  const description = requiredName(input.description, "Описание навыка не указано")
  const instructions = requiredName(input.instructions, "Инструкции навыка не указаны")
  // Lengths are taken after trimming, and only once all three texts are known to be there. A long
  // name beside empty instructions is therefore reported as missing instructions.
  if (name.length > 64 || description.length > 500 || instructions.length > MAX_TEXT_LENGTH) {
    return refuse("Поля навыка превышают допустимую длину")
  }
  // The scope helper reads `workspace` and `scope` from the whole input, so these two are checked
  // last.
  return { ...zodezidezScopeRequest(input), name, description, instructions }
}

export const customSkillSaveRequest = (value: unknown): CustomSkillSaveRequest => {
  const input = recordInput(value)
  const name = skillNameRequest(input.name)
  const markdown = requiredName(input.markdown, "Содержимое навыка не указано")
  const revision = requiredName(input.revision, "Версия навыка не указана")
  // Unlike in `skillCreateRequest`, a malformed name is refused here: "A", "a--b" and "../a" all
  // fail.
  if (!isSkillName(name)) return refuse("Имя навыка указано неверно")
  // The revision must be exactly 64 hex digits, in either case.
  if (markdown.length > MAX_TEXT_LENGTH || !/^[\da-f]{64}$/i.test(revision))
    return refuse("Данные навыка указаны неверно")
  return { workspace: workspaceRef(input.workspace), name, markdown, revision }
}

export const workspaceCuratedSkillRemoveRequest = (value: unknown): CuratedSkillRemoveRequest => {
  const { workspace, id } = recordInput(value)
  // Only an ID from the list passes, so "../web-perf" is refused before the project is looked at.
  if (!isOneOf(id, curatedSkillIDs)) return refuse("Этот навык недоступен")
  return { workspace: workspaceRef(workspace), id }
}

/**
 * The ID is checked first, then the scope. Both parts yield the same `workspace`, so the second
 * spread changes nothing in it.
 */
export const workspaceCuratedSkillInstallRequest = (value: unknown): CuratedSkillInstallRequest => ({
  ...workspaceCuratedSkillRemoveRequest(value),
  ...zodezidezScopeRequest(value),
})
