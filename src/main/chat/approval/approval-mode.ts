// The approval modes of the projects. A mode lives in the project's configuration file and, as rules, in each of its
// sessions. Setting it disposes nothing, as that would end the chats that run.
//
// The agent can write that file too. So while the app runs, a file that became stricter counts at once, and one that
// allows more only when the user chooses a mode or starts the app again. That a file is gone never allows more: what
// counted last is remembered.

import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ApprovalMode, ApprovalModeChange, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import { workspaceKey } from "../../../bridge/records/workspace.ts"
import { updateZodezIdezConfig } from "../../config-files/config-file.ts"
import type { ServerAddress } from "../../server/request.ts"
import { withTimeLimit } from "../../util/time-limit.ts"
import { createSession, getSession, listSessions } from "../client/sessions.ts"
import { getProjectDirectory } from "../model/chat-info.ts"
import type { Loose } from "../model/loose.ts"
import { allowsMore } from "./allows-more.ts"
import { type ProjectFolder, permissionInFile, rulesOfFiles } from "./file-rules.ts"
import { approvalModeFromPermission, approvalModePermissions } from "./presets.ts"
import type { RememberedRules } from "./remembered-rules.ts"
import {
  bringRules,
  type CountingRules,
  needsNoRules,
  permissionOfUser,
  sessionRules,
  sources,
} from "./session-rules.ts"

export type { ProjectFolder }

/** Prompts wait for the rules, and a server that hangs would keep them for ever. */
const READING_LIMIT_MS = 60_000
const UNANSWERED = "Не удалось узнать режим подтверждений: агент не ответил вовремя"

/** Two ways to one folder lead to one file and the same chats. */
const keyOf = async ({ workspace, directory, files }: ProjectFolder) =>
  workspace.kind === "local" ? files.realPath(directory) : workspaceKey(workspace)

type Rules = Pick<CountingRules, "permission">

/** As texts, because the order of rules counts. */
const isSame = (rules: Rules, others: Rules) => JSON.stringify(rules.permission) === JSON.stringify(others.permission)

/** Whether the first allow anything that the others don't, each over the user's own for all projects. */
async function areLooser(server: ServerAddress, rules: Rules, others: Rules) {
  const user = (await permissionOfUser(server)) ?? {}
  return allowsMore(mergeDeep(user, rules.permission ?? {}), mergeDeep(user, others.permission ?? {}))
}

const nearness = ({ source }: CountingRules) => sources.indexOf(source)

/** Whoever speaks only because somebody nearer fell silent can make the last rules stricter, and nothing else. */
async function heard(server: ServerAddress, last: CountingRules | undefined, found: CountingRules) {
  if (!last || nearness(found) >= nearness(last)) return found
  const isStricter = (await areLooser(server, last, found)) && !(await areLooser(server, found, last))
  return isStricter ? found : last
}

/** What counts from now on. Once the files have changed, the server may go by others than those that count. */
async function afterChange(server: ServerAddress, known: CountingRules, found: CountingRules) {
  const areSame = isSame(found, known)
  const isKept = areSame || (await heard(server, known, found)) === known || (await areLooser(server, found, known))
  const areServers = areSame && known.areServers && found.areServers
  if (isKept && areServers === known.areServers) return known
  return { ...(isKept ? known : found), areServers }
}

export type ApprovalModes = ReturnType<typeof createApprovalModes>

/** `changed`: from now on, other rules count in the project than those that were last asked for. */
export function createApprovalModes(remembered: RememberedRules, changed: (project: ProjectFolder) => void = () => {}) {
  const counting = new Map<string, CountingRules>()
  /** By session: the rules that it was last found or made to carry. */
  const carried = new Map<string, CountingRules>()
  const takeTurns = createKeyedQueue()

  /** A prompt that is sent while a mode is being set waits until that is in force. */
  const inTurn = async <A>(project: ProjectFolder, task: (key: string) => Promise<A>) => {
    const key = await keyOf(project)
    return takeTurns(key, () => task(key))
  }

  async function keep(key: string, rules: CountingRules) {
    counting.set(key, rules)
    await remembered.set(key, rules)
  }

  /** Other rules reach the chats that there are, and so the work that is under way. */
  async function count(server: ServerAddress, key: string, project: ProjectFolder, rules: CountingRules) {
    const { directory, files } = project
    await keep(key, rules)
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
    const found = await withTimeLimit(READING_LIMIT_MS, UNANSWERED, rulesOfFiles(server, project)).catch((error) => {
      // What counts stays the same while nobody can read the file.
      if (known) return known
      throw error
    })
    const rules = known
      ? await afterChange(server, known, found)
      : await heard(server, await remembered.get(key), found)
    if (known && rules.permission !== known.permission) await count(server, key, project, rules)
    else if (rules !== known) await keep(key, rules)
    return rules
  }

  async function write(server: ServerAddress, key: string, project: ProjectFolder, permission: Loose) {
    const { directory, files } = project
    await updateZodezIdezConfig(files, { scope: "project", directory }, ["permission"], permission)
    await count(server, key, project, { permission, source: "project", areServers: false })
  }

  return {
    get: (server: ServerAddress, project: ProjectFolder): Promise<ApprovalMode> =>
      inTurn(project, async (key) => approvalModeFromPermission((await rulesFor(server, key, project)).permission)),

    set: (server: ServerAddress, project: ProjectFolder, mode: SettableApprovalMode) =>
      inTurn(project, async (key): Promise<ApprovalModeChange> => {
        await write(server, key, project, approvalModePermissions[mode])
        return { requested: mode, mode }
      }),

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

    permission: (server: ServerAddress, project: ProjectFolder): Promise<Loose | undefined> =>
      inTurn(project, async (key) => (await rulesFor(server, key, project)).permission),

    /**
     * For a folder that was just filled from Git, which may not know the file that holds the rules: it must allow no more
     * than they do. Another folder may have lain there before.
     */
    begin: (server: ServerAddress, project: ProjectFolder, permission: Loose = approvalModePermissions.approve) =>
      inTurn(project, async (key) => {
        counting.delete(key)
        await remembered.set(key, undefined)
        const found = (await permissionInFile(project)) ?? (await permissionOfUser(server))
        if (await areLooser(server, { permission: found }, { permission }))
          await write(server, key, project, permission)
      }),
  }
}
