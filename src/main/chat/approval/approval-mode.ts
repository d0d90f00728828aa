// Reads and sets a project's approval mode. It lives in the project's configuration file and, as rules, in each of its
// sessions. Setting it disposes nothing, as that would end the chats that run.
import type { ApprovalMode, ApprovalModeChange, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import {
  ConfigOutsideProjectError,
  readZodezIdezConfig,
  updateZodezIdezConfig,
} from "../../config-files/config-file.ts"
import type { FileSteps } from "../../config-files/file-steps.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { createSession, listSessions, updateSessionPermission } from "../client/sessions.ts"
import { getProjectDirectory } from "../model/chat-info.ts"
import { recordOf } from "../model/loose.ts"
import { approvalModeFromPermission, approvalModePermissions, approvalModeSessionPermissions } from "./presets.ts"

/** A project's folder with the way to its files: those of an SSH project are never looked for on this machine. */
export interface ProjectFolder {
  readonly directory: string
  readonly files: FileSteps
}

async function permissionInFile({ directory, files }: ProjectFolder) {
  try {
    const { config } = await readZodezIdezConfig(files, { scope: "project", directory }, ["permission"])
    return recordOf(config.permission)
  } catch (error) {
    // The host leaves such a file alone, but the server has read it and can tell.
    if (error instanceof ConfigOutsideProjectError) return undefined
    throw error
  }
}

async function permissionOnServer(server: ServerAddress, directory: string) {
  const config = recordOf(await requestJson(server, "/config", { query: { directory } }))
  if (!config) throw new Error("Сервер вернул некорректную конфигурацию")
  return recordOf(config.permission)
}

export async function getApprovalMode(server: ServerAddress, project: ProjectFolder): Promise<ApprovalMode> {
  const permission = (await permissionInFile(project)) ?? (await permissionOnServer(server, project.directory))
  return approvalModeFromPermission(permission)
}

export async function setApprovalMode(
  server: ServerAddress,
  { directory, files }: ProjectFolder,
  mode: SettableApprovalMode,
): Promise<ApprovalModeChange> {
  await updateZodezIdezConfig(files, { scope: "project", directory }, ["permission"], approvalModePermissions[mode])
  const rules = approvalModeSessionPermissions(mode)
  // The server files its sessions under the real path, also when the project was opened through a link.
  const spellings = [directory, await files.realPath(directory)]
  for (const session of await listSessions(server, directory, { roots: false })) {
    if (!spellings.includes(getProjectDirectory(session))) continue
    await updateSessionPermission(server, { sessionID: session.id, directory }, rules)
  }
  return { requested: mode, mode }
}

/** Makes a session under the project's mode, and answers its id. */
export async function createChat(server: ServerAddress, project: ProjectFolder, title: string): Promise<string> {
  const mode = await getApprovalMode(server, project)
  const rules = mode === "custom" ? undefined : approvalModeSessionPermissions(mode)
  return createSession(server, project.directory, title, rules)
}
