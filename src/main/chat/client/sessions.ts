// Requests about the sessions of an agent server: making, listing, renaming and deleting them.
import { head } from "@zodezidez/core/util/cut"
import type { ChatInfo, IdleChatsDeletion, RunStatus } from "../../../bridge/records/chat.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { fewAtATime } from "../../util/few-at-a-time.ts"
import { getProjectDirectory, hasSessionID, type Session, toChatInfo } from "../model/chat-info.ts"
import { fieldsOf, recordOf, textOf } from "../model/loose.ts"
import { runStatusOf } from "../model/run-event.ts"
import { requestFlag, requestList, requestPage, type SessionAddress, sessionPath } from "./answers.ts"

/**
 * The size of one page. `listSessions` goes on to further pages, while the overview makes do with
 * the first.
 */
const SESSION_LIST_LIMIT = 1000
const TITLE_LENGTH = 80
// A server on a hostile host could name parents and pages for ever.
const MAX_SESSION_DEPTH = 100
/**
 * With 1000 sessions to a page this leaves room for 100 × 1000 = 100,000 of them.
 */
const MAX_SESSION_PAGES = 100

/**
 * `bringRules` compares exactly these three fields to see whether a session has a rule already. A
 * field added here would have to be compared there too.
 */
export interface PermissionRule {
  readonly permission: string
  readonly pattern: string
  readonly action: "allow" | "ask" | "deny"
}

/**
 * Only the id is checked. Other fields of the session may be missing or malformed, so their
 * readers check them on their own.
 */
function asSession(answer: unknown, failure: string): Session {
  const session = fieldsOf(answer)
  if (!hasSessionID(session)) throw new Error(failure)
  return session
}

/** Answers the new session's id. */
export async function createSession(
  server: ServerAddress,
  directory: string,
  title: string,
  permission: readonly PermissionRule[] | undefined,
): Promise<string> {
  // Takes the first line and cuts it to 80: "Fix login\nand add tests" becomes "Fix login". A
  // title that starts with a line break has an empty first line and gets the default. The `!`
  // holds because `split` with a limit of 1 on a non-empty separator always gives one element,
  // even for an empty string.
  const body = { title: head(title.split("\n", 1)[0]!, TITLE_LENGTH) || "Новый чат", permission }
  const answer = await requestJson(server, "/session", { method: "POST", query: { directory }, body })
  return asSession(answer, "Сервер вернул чат без идентификатора").id
}

async function sessionPage(server: ServerAddress, query: Record<string, string | undefined>, signal?: AbortSignal) {
  // The limit comes after the spread, so a query can't override it.
  const options = { query: { ...query, limit: SESSION_LIST_LIMIT }, signal }
  const page = await requestPage(server, "/experimental/session", options, "Сервер вернул некорректный список чатов")
  // Entries without an id are dropped, but the cursor stays. A page can thus come out short or
  // empty and still lead to the next.
  return { ...page, items: page.items.filter(hasSessionID) }
}

/** Archived ones too; of all projects without a directory. */
export async function listSessions(server: ServerAddress, directory?: string, { roots = true } = {}) {
  // For sub-sessions as well, `roots` is left undefined and not sent as "false".
  const query = { roots: roots ? "true" : undefined, archived: "true", directory }
  const sessions: Session[] = []
  // Holds the cursors already requested, with undefined standing for the first page. The last page
  // names no cursor, which is undefined again and ends the loop: undefined, "a", "b", undefined
  // makes three requests. A server that repeats an older cursor ends it the same way.
  const seen = new Set<string | undefined>()
  let cursor: string | undefined
  while (!seen.has(cursor)) {
    // Throws and doesn't return what it has, so that no caller takes a part of the list for the
    // whole. It is reached only when 100 pages are read and the last one names a cursor not seen
    // before.
    if (seen.size === MAX_SESSION_PAGES) throw new Error("Сервер вернул слишком много чатов")
    seen.add(cursor)
    const page = await sessionPage(server, { ...query, cursor })
    sessions.push(...page.items)
    cursor = page.nextCursor
  }
  return sessions
}

/**
 * A missing time or an archive time of 0 counts as active.
 */
const isActive = (session: Session) => !fieldsOf(session.time).archived

/** The most recent chats of all projects. */
export async function listOverviewSessions(server: ServerAddress, signal: AbortSignal) {
  // The query already asks for unarchived chats, and the filter holds to that even if the answer
  // contains others. Further pages aren't requested.
  return (await sessionPage(server, { roots: "true", archived: "false" }, signal)).items.filter(isActive)
}

export async function listChats(server: ServerAddress, directory: string): Promise<ChatInfo[]> {
  const sessions = await listSessions(server, directory)
  // Taken once, so that all chats of the list are measured against the same moment.
  const now = Date.now()
  return sessions.map((session) => toChatInfo(session, now))
}

export async function listActiveGitWorktreeSessions(server: ServerAddress, directory: string): Promise<string[]> {
  // Sub-agents' sessions are included here, unlike in `listChats`, because they work in the same
  // folder.
  return (await listSessions(server, directory, { roots: false })).filter(isActive).map(({ id }) => id)
}

/** Never fails: the worktree has been reset already, and a chat that stays listed does no harm. */
export async function archiveGitWorktreeSessions(server: ServerAddress, directory: string, ids: readonly string[]) {
  // Built once for all ids, so the sessions of one call share the same archive time.
  const options = { method: "PATCH", query: { directory }, body: { time: { archived: Date.now() } } } as const
  // Each request catches its own failure, so one session that can't be archived doesn't keep the
  // others from it.
  await fewAtATime(ids, (id) => requestJson(server, sessionPath(id), options).catch(() => undefined))
}

export const getSession = async (server: ServerAddress, sessionID: string): Promise<Session> =>
  asSession(await requestJson(server, sessionPath(sessionID)), "Сервер вернул некорректную сессию")

export async function getSessionParentID(server: ServerAddress, sessionID: string): Promise<string | undefined> {
  const { parentID } = await getSession(server, sessionID)
  // Only an absent `parentID` means that the session is a top one. A value that isn't usable text
  // throws, or a broken answer would make a sub-agent's session pass for the user's chat.
  if (parentID !== undefined && !textOf(parentID)) throw new Error("Сервер вернул некорректного родителя сессии")
  return textOf(parentID)
}

/** The chat that the user sees a sub-agent's work in; a chat of its own is its own top. */
export async function getTopSessionID(server: ServerAddress, sessionID: string): Promise<string> {
  let top = sessionID
  // Climbs one parent per request: for c under b under a it asks about c, b and a, and answers a.
  // If 100 lookups find no top, it throws below, which also ends a circle of parents.
  for (let depth = 0; depth < MAX_SESSION_DEPTH; depth++) {
    const parentID = await getSessionParentID(server, top)
    if (!parentID) return top
    top = parentID
  }
  throw new Error("Сервер не назвал основную сессию")
}

/**
 * Direct children only; deeper levels need a call for each child.
 */
export async function listChildSessions(server: ServerAddress, sessionID: string): Promise<string[]> {
  const failure = "Сервер вернул некорректный список дочерних сессий"
  const children = await requestList(server, sessionPath(sessionID, "/children"), {}, failure)
  return children.filter(hasSessionID).map(({ id }) => id)
}

export async function renameChat(server: ServerAddress, sessionID: string, title: string): Promise<ChatInfo> {
  // Trimmed but not shortened, unlike the title of a new chat.
  const answer = await requestJson(server, sessionPath(sessionID), { method: "PATCH", body: { title: title.trim() } })
  return toChatInfo(asSession(answer, "Сервер вернул некорректно обновлённый чат"))
}

/** The server puts the rules behind those that the session has, and the last that matches wins. */
export async function updateSessionPermission(
  server: ServerAddress,
  { sessionID, directory }: SessionAddress,
  permission: readonly PermissionRule[],
) {
  // As rules are added and not replaced, sending the same ones again would lengthen the session's
  // list. `bringRules` therefore compares the end of that list first.
  await requestJson(server, sessionPath(sessionID), { method: "PATCH", query: { directory }, body: { permission } })
}

export const deleteChat = (server: ServerAddress, sessionID: string) =>
  requestFlag(server, sessionPath(sessionID), { method: "DELETE" })

/** A status of an unknown kind has no value; a session that is not listed is idle. */
export type RunStatuses = ReadonlyMap<string, RunStatus | undefined>

/**
 * `has` is needed because undefined from `get` could mean two things. A listed session of unknown
 * status stays undefined, and only an unlisted one is idle. With `?? "idle"` here,
 * `deleteIdleChats` would take a chat of unknown status for an idle one.
 */
export const statusIn = (statuses: RunStatuses, sessionID: string) =>
  statuses.has(sessionID) ? statuses.get(sessionID) : "idle"

export async function listSessionRunStatuses(server: ServerAddress, directory: string): Promise<RunStatuses> {
  const answer = recordOf(await requestJson(server, "/session/status", { query: { directory } }))
  if (!answer) throw new Error("Сервер вернул некорректный статус выполнения")
  // Keeps an entry even when its status can't be read, since the mere presence of the id tells
  // `statusIn` that the session isn't simply idle.
  return new Map(Object.entries(answer).map(([id, status]) => [id, runStatusOf(status)]))
}

export const getSessionRunStatus = async (server: ServerAddress, { sessionID, directory }: SessionAddress) =>
  statusIn(await listSessionRunStatuses(server, directory), sessionID)

/** In every project of the server. */
export async function deleteIdleChats(server: ServerAddress): Promise<IdleChatsDeletion> {
  // Top-level chats, archived ones included. Sub-sessions are neither examined nor counted.
  const sessions = await listSessions(server)
  // Statuses are requested by folder, so a chat without one can't be shown to be idle. It is left
  // alone and counts as retained.
  const projects = [...Map.groupBy(sessions, getProjectDirectory)].filter(([directory]) => directory)
  const idleByProject = await fewAtATime(projects, async ([directory, own]) => {
    // One request answers for all chats of the project. The statuses are those of this moment, and
    // the deletions start after every project has been asked.
    const statuses = await listSessionRunStatuses(server, directory)
    return own.filter(({ id }) => statusIn(statuses, id) === "idle")
  })
  // Of 10 chats with one lacking a folder and two busy, 7 land here, and `retained` comes to 10 −
  // 7 = 3.
  const idle = idleByProject.flat()
  await fewAtATime(idle, ({ id }) => deleteChat(server, id))
  return { deleted: idle.length, retained: sessions.length - idle.length }
}
