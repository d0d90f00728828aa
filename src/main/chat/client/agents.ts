// Requests about the agents and the skills that a project offers.
import type { AgentInfo, SkillInfo } from "../../../bridge/records/chat.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { type Loose, present, textOf } from "../model/loose.ts"
import { requestList } from "./answers.ts"
import { type Disposal, disposeInstances } from "./instances.ts"

function agentInfo({ key, name, hidden, mode, description }: Loose): AgentInfo | undefined {
  const id = textOf(key) ?? textOf(name)
  if (!id || hidden === true || (mode !== "primary" && mode !== "all")) return undefined
  return present({ id, name: name === id ? undefined : textOf(name), description: textOf(description) })
}

/** Those that the user can choose. */
export async function listAgents(server: ServerAddress, directory: string): Promise<AgentInfo[]> {
  const failure = "Сервер вернул некорректный список агентов"
  return (await requestList(server, "/agent", { query: { directory } }, failure)).flatMap(
    (each) => agentInfo(each) ?? [],
  )
}

function skillInfo(skill: Loose): SkillInfo | undefined {
  const { location, content } = skill
  const name = textOf(skill.name)
  if (!name || typeof location !== "string" || typeof content !== "string") return undefined
  return present({ name, description: textOf(skill.description), location, content })
}

/** Those that the project's chats can use. */
export async function listSkills(server: ServerAddress, directory: string): Promise<SkillInfo[]> {
  const failure = "Сервер вернул некорректный список навыков"
  return (await requestList(server, "/skill", { query: { directory } }, failure)).flatMap(
    (skill) => skillInfo(skill) ?? [],
  )
}

/** Makes the server see changed skill files, through whichever of its APIs it is asked for them. */
export async function activateSkills(changed: Disposal) {
  await disposeInstances(changed)
  const query = { "location[directory]": changed.directory }
  await requestJson(changed.server, "/api/skill/refresh", { method: "POST", query })
}
