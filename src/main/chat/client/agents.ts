// Requests about the agents and the skills that a project offers.
import type { AgentInfo, SkillInfo } from "../../../bridge/records/chat.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { fieldsOf, flagOf, type Loose, present, textOf } from "../model/loose.ts"
import { asList, requestList } from "./answers.ts"
import { disposeGlobalInstances, disposeProjectInstance } from "./instances.ts"

function agentInfo({ name, hidden, mode, description }: Loose): AgentInfo | undefined {
  const id = textOf(name)
  if (!id || hidden === true || (mode !== "primary" && mode !== "all")) return undefined
  return present({ id, description: textOf(description) })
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
  return present({ name, description: textOf(skill.description), slash: flagOf(skill.slash), location, content })
}

async function requestSkills(server: ServerAddress, method: "GET" | "POST", path: string, directory: string) {
  const { data } = fieldsOf(await requestJson(server, path, { method, query: { "location[directory]": directory } }))
  return asList(data, "Сервер вернул некорректный список навыков").flatMap((skill) => skillInfo(skill) ?? [])
}

export const listSkills = (server: ServerAddress, directory: string) =>
  requestSkills(server, "GET", "/api/skill", directory)

/** Makes the server see changed skill files, and answers the project's skills. */
export async function activateSkills(
  server: ServerAddress,
  { directory, scope }: { directory: string; scope: "project" | "global" },
  writeDiagnostic: WriteDiagnostic,
): Promise<SkillInfo[]> {
  if (scope === "global") await disposeGlobalInstances(server, writeDiagnostic)
  else await disposeProjectInstance(server, directory, writeDiagnostic)
  return requestSkills(server, "POST", "/api/skill/refresh", directory)
}
