// The approval modes of the projects. A mode lives in the project's configuration file and, as rules, in each of its
// sessions. Setting it disposes nothing, as that would end the chats that run.
//
// The agent can write that file too. So while the app runs, a file that became stricter counts at once, and one that
// allows more only when the user chooses a mode or starts the app again.
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ApprovalMode, ApprovalModeChange, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import { type ResolvedWorkspace, workspaceKey } from "../../../bridge/records/workspace.ts"
import {
  ConfigOutsideProjectError,
  readZodezIdezConfig,
  updateZodezIdezConfig,
} from "../../config-files/config-file.ts"
import type { FileSteps } from "../../config-files/file-steps.ts"
import type { ServerAddress } from "../../server/request.ts"
import { createSession, getSession, listSessions } from "../client/sessions.ts"
import { getProjectDirectory } from "../model/chat-info.ts"
import { type Loose, recordOf } from "../model/loose.ts"
import { allowsMore } from "./allows-more.ts"
import { approvalModeFromPermission, approvalModePermissions } from "./presets.ts"
import {
  bringRules,
  type CountingRules,
  needsNoRules,
  permissionOfUser,
  permissionOnServer,
  sessionRules,
} from "./session-rules.ts"

/** A project with the way to its files: those of an SSH project are never looked for on this machine. */
export interface ProjectFolder extends ResolvedWorkspace {
  readonly files: FileSteps
}

/** Two ways to one folder lead to one file and the same chats. */
const keyOf = async ({ workspace, directory, files }: ProjectFolder) =>
  workspace.kind === "local" ? files.realPath(directory) : workspaceKey(workspace)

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

const permissionOf = async (server: ServerAddress, project: ProjectFolder) =>
  (await permissionInFile(project)) ?? permissionOnServer(server, "/config", { directory: project.directory })

/** What counts from now on, when the files say this. */
async function compare(server: ServerAddress, known: CountingRules, permission: Loose | undefined) {
  // As texts, because the order of rules counts.
  if (JSON.stringify(permission) === JSON.stringify(known.permission)) return known
  const inherited = await permissionOfUser(server)
  const over = (own: Loose | undefined) => mergeDeep(inherited ?? {}, own ?? {})
  const isLooser = allowsMore(over(permission), over(known.permission))
  if (isLooser && known.hasChanged) return known
  return { permission: isLooser ? known.permission : permission, hasChanged: true }
}

export type ApprovalModes = ReturnType<typeof createApprovalModes>

/** `changed`: from now on, other rules count in the project than those that were last asked for. */
export function createApprovalModes(changed: (project: ProjectFolder) => void = () => {}) {
  const counting = new Map<string, CountingRules>()
  /** By session: the rules that it was last found or made to carry. */
  const carried = new Map<string, CountingRules>()
  const takeTurns = createKeyedQueue()

  /** A prompt that is sent while a mode is being set waits until that is in force. */
  const inTurn = async <A>(project: ProjectFolder, task: (key: string) => Promise<A>) => {
    const key = await keyOf(project)
    return takeTurns(key, () => task(key))
  }

  /** Other rules reach the chats that there are, and so the work that is under way. */
  async function count(server: ServerAddress, key: string, project: ProjectFolder, rules: CountingRules) {
    const { directory, files } = project
    counting.set(key, rules)
    changed(project)
    const wanted = await sessionRules(server, rules)
    // The server files its sessions under the real path, also when the project was opened through a link.
    const spellings = [directory, await files.realPath(directory)]
    const failures: unknown[] = []
    for (const session of await listSessions(server, directory, { roots: false })) {
      if (!spellings.includes(getProjectDirectory(session))) continue
      await bringRules(server, directory, session, rules, wanted).then(
        () => carried.set(session.id, rules),
        (error) => failures.push(error),
      )
    }
    if (failures.length > 0) throw failures[0]
  }

  async function rulesFor(server: ServerAddress, key: string, project: ProjectFolder): Promise<CountingRules> {
    const known = counting.get(key)
    const permission = await permissionOf(server, project).catch((error) => {
      // What counts stays the same while nobody can read the file.
      if (known) return known.permission
      throw error
    })
    const rules = known ? await compare(server, known, permission) : { permission, hasChanged: false }
    if (known && rules.permission !== known.permission) await count(server, key, project, rules)
    else counting.set(key, rules)
    return rules
  }

  const set = (server: ServerAddress, project: ProjectFolder, mode: SettableApprovalMode) =>
    inTurn(project, async (key): Promise<ApprovalModeChange> => {
      const { directory, files } = project
      const permission = approvalModePermissions[mode]
      await updateZodezIdezConfig(files, { scope: "project", directory }, ["permission"], permission)
      await count(server, key, project, { permission, hasChanged: true })
      return { requested: mode, mode }
    })

  return {
    get: (server: ServerAddress, project: ProjectFolder): Promise<ApprovalMode> =>
      inTurn(project, async (key) => approvalModeFromPermission((await rulesFor(server, key, project)).permission)),

    set,

    /** Makes a session under the project's mode, and answers its id. */
    createChat: (server: ServerAddress, project: ProjectFolder, title: string): Promise<string> =>
      inTurn(project, async (key) => {
        const rules = await rulesFor(server, key, project)
        const wanted = needsNoRules(rules) ? undefined : await sessionRules(server, rules)
        const sessionID = await createSession(server, project.directory, title, wanted)
        carried.set(sessionID, rules)
        return sessionID
      }),

    /**
     * Call it before the agent starts to work in a chat: that may be from before an edit of the file that the app has not
     * seen, and what the agent writes there must not be the first that is read.
     */
    prepareChat: (server: ServerAddress, project: ProjectFolder, sessionID: string): Promise<void> =>
      inTurn(project, async (key) => {
        const rules = await rulesFor(server, key, project)
        if (carried.get(sessionID) === rules) return
        const [session, wanted] = await Promise.all([getSession(server, sessionID), sessionRules(server, rules)])
        await bringRules(server, project.directory, session, rules, wanted)
        carried.set(sessionID, rules)
      }),

    /** For a folder that was made anew: the one that lay there before may have had a mode. */
    forget: async (project: ProjectFolder) => void counting.delete(await keyOf(project)),

    /** For a folder that was just filled from Git, which may not know the file that holds the mode. */
    async keepAsking(server: ServerAddress, project: ProjectFolder) {
      const permission = (await permissionInFile(project)) ?? (await permissionOfUser(server))
      if (approvalModeFromPermission(permission) !== "ask") await set(server, project, "ask")
    },
  }
}
