// The approval modes of the projects. A mode lives in the project's configuration file and, as rules, in each of its
// sessions. Setting it disposes nothing, as that would end the chats that run.
//
// The agent can write that file too. So while the app runs, a file that became stricter counts at once, and one that
// allows more only when the user chooses a mode or starts the app again.
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ApprovalMode, ApprovalModeChange, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import { type ResolvedWorkspace, workspaceKey } from "../../../bridge/records/workspace.ts"
import {
  ConfigOutsideProjectError,
  readZodezIdezConfig,
  updateZodezIdezConfig,
} from "../../config-files/config-file.ts"
import type { FileSteps } from "../../config-files/file-steps.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { createSession, listSessions, type PermissionRule, updateSessionPermission } from "../client/sessions.ts"
import { getProjectDirectory } from "../model/chat-info.ts"
import { type Loose, recordOf } from "../model/loose.ts"
import { allowsMore } from "./allows-more.ts"
import {
  approvalModeFromPermission,
  approvalModePermissions,
  approvalModeSessionPermissions,
  completeRules,
} from "./presets.ts"

/** A project with the way to its files: those of an SSH project are never looked for on this machine. */
export interface ProjectFolder extends ResolvedWorkspace {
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

async function permissionOnServer(server: ServerAddress, path: string, query = {}) {
  const config = recordOf(await requestJson(server, path, { query }))
  if (!config) throw new Error("Сервер вернул некорректную конфигурацию")
  return recordOf(config.permission)
}

const permissionOfUser = (server: ServerAddress) => permissionOnServer(server, "/global/config")

interface CountingRules {
  readonly permission: Loose | undefined
  /** The files have changed since the app started, so the server may go by other rules. */
  readonly hasChanged: boolean
}

/** What counts from now on, when the files say this. */
async function compare(server: ServerAddress, known: CountingRules, permission: Loose | undefined) {
  // As texts, because the order of rules counts.
  if (JSON.stringify(permission) === JSON.stringify(known.permission)) return known
  const inherited = await permissionOfUser(server)
  const over = (own: Loose | undefined) => mergeDeep(inherited ?? {}, own ?? {})
  const isLooser = allowsMore(over(permission), over(known.permission))
  return { permission: isLooser ? known.permission : permission, hasChanged: true }
}

export type ApprovalModes = ReturnType<typeof createApprovalModes>

export function createApprovalModes() {
  const counting = new Map<string, CountingRules>()

  async function rulesFor(server: ServerAddress, project: ProjectFolder): Promise<CountingRules> {
    const key = workspaceKey(project.workspace)
    const known = counting.get(key)
    const { directory } = project
    const permission = (await permissionInFile(project)) ?? (await permissionOnServer(server, "/config", { directory }))
    const rules = known ? await compare(server, known, permission) : { permission, hasChanged: false }
    const latest = counting.get(key)
    // The user may have chosen a mode while the file was read.
    if (latest && latest !== known) return latest
    counting.set(key, rules)
    return rules
  }

  async function set(
    server: ServerAddress,
    { workspace, directory, files }: ProjectFolder,
    mode: SettableApprovalMode,
  ): Promise<ApprovalModeChange> {
    const permission = approvalModePermissions[mode]
    await updateZodezIdezConfig(files, { scope: "project", directory }, ["permission"], permission)
    counting.set(workspaceKey(workspace), { permission, hasChanged: true })
    const rules = approvalModeSessionPermissions(mode)
    // The server files its sessions under the real path, also when the project was opened through a link.
    const spellings = [directory, await files.realPath(directory)]
    for (const session of await listSessions(server, directory, { roots: false })) {
      if (!spellings.includes(getProjectDirectory(session))) continue
      await updateSessionPermission(server, { sessionID: session.id, directory }, rules)
    }
    return { requested: mode, mode }
  }

  return {
    get: async (server: ServerAddress, project: ProjectFolder): Promise<ApprovalMode> =>
      approvalModeFromPermission((await rulesFor(server, project)).permission),

    set,

    /** Call it before the agent starts to work in a project: what it writes must not be the first that is read. */
    async remember(server: ServerAddress, project: ProjectFolder) {
      if (!counting.has(workspaceKey(project.workspace))) await rulesFor(server, project)
    },

    /** For a folder that was made anew: the one that lay there before may have had a mode. */
    forget: ({ workspace }: ProjectFolder) => void counting.delete(workspaceKey(workspace)),

    /** For a folder that was just filled from Git, which may not know the file that holds the mode. */
    async keepAsking(server: ServerAddress, project: ProjectFolder) {
      const permission = (await permissionInFile(project)) ?? (await permissionOfUser(server))
      if (approvalModeFromPermission(permission) !== "ask") await set(server, project, "ask")
    },

    /** Makes a session under the project's mode, and answers its id. */
    async createChat(server: ServerAddress, project: ProjectFolder, title: string): Promise<string> {
      const { permission, hasChanged } = await rulesFor(server, project)
      const mode = approvalModeFromPermission(permission)
      const create = (rules?: PermissionRule[]) => createSession(server, project.directory, title, rules)
      if (mode !== "custom") return create(approvalModeSessionPermissions(mode))
      // The server knows rules of the user's own by itself, unless it may have read others.
      if (!hasChanged) return create()
      return create(completeRules(mergeDeep((await permissionOfUser(server)) ?? {}, permission ?? {})))
    },
  }
}
