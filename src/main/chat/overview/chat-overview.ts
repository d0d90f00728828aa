// All projects and their chats, for the sidebar: of one server, of one SSH project, and of several put together.
import { lastSegment } from "../../../bridge/last-segment.ts"
import type { ChatOverview, ChatProject } from "../../../bridge/records/chat.ts"
import { sessionRefKey, workspaceRefKey } from "../../../bridge/records/workspace.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { listProjects, localProject } from "../client/projects.ts"
import { listOverviewSessions } from "../client/sessions.ts"
import { chatProjectRoot, getProjectDirectory, getProjectName, type Session, toChatInfo } from "../model/chat-info.ts"
import { fieldsOf, textOf } from "../model/loose.ts"

/**
 * Used per AbortSignal, so requests that share a signal share these ten seconds.
 */
const CHAT_OVERVIEW_REQUEST_TIMEOUT_MS = 10_000

/** The server's projects, and after them those that only sessions name. */
function projectsFromSessions(sessions: readonly Session[], known: readonly ChatProject[]): ChatProject[] {
  // A Map keeps the order of first insertion, so the known projects stay in front, and replacing
  // one below doesn't move it.
  const projects = new Map(known.map((project) => [project.directory, project]))
  for (const session of sessions) {
    const directory = getProjectDirectory(session)
    const root = chatProjectRoot(session)
    if (!root) continue
    const project = projects.get(root) ?? localProject(getProjectName(session), root)
    const { worktrees = [] } = project
    // With root /a and sessions in /a, /a-wt and /a-wt again, the first adds nothing, the second
    // gives worktrees [/a-wt], and the third finds it already listed.
    const isNewWorktree = directory && directory !== root && !worktrees.includes(directory)
    // Builds new objects instead of pushing, so the projects handed in as known stay unchanged.
    projects.set(root, isNewWorktree ? { ...project, worktrees: [...worktrees, directory] } : project)
  }
  return [...projects.values()]
}

/**
 * Both lists are needed: if either request fails or runs out of time, the whole overview is
 * rejected.
 */
export async function getChatOverview(server: ServerAddress): Promise<ChatOverview> {
  const signal = AbortSignal.timeout(CHAT_OVERVIEW_REQUEST_TIMEOUT_MS)
  const [sessions, projects] = await Promise.all([listOverviewSessions(server, signal), listProjects(server, signal)])
  const now = Date.now()
  return {
    chats: sessions.map((session) => toChatInfo(session, now)),
    projects: projectsFromSessions(sessions, projects),
  }
}

/** A later item takes the place of an earlier one with its key. */
const unique = <Item>(items: Item[], keyOf: (item: Item) => string) => [
  ...new Map(items.map((item) => [keyOf(item), item])).values(),
]

/**
 * For a key that occurs twice, the entry keeps the place of the first and the content of the last,
 * so the order of the overviews matters.
 */
export function mergeChatOverviews(overviews: readonly ChatOverview[]): ChatOverview {
  const chats = overviews.flatMap((overview) => overview.chats)
  const projects = overviews.flatMap((overview) => overview.projects)
  return {
    chats: unique(chats, sessionRefKey),
    projects: unique(projects, ({ workspace }) => workspaceRefKey(workspace)),
  }
}

/**
 * The directory is compared with the chats' own and becomes the project's; the remote path only
 * supplies the name to show.
 */
export interface SshProject {
  readonly workspaceID: string
  readonly directory: string
  readonly remotePath: string
}

export interface RemoteOverview extends ChatOverview {
  /** The project's folder as its chats name it: without links or a final slash. */
  readonly realDirectory?: string | undefined
}

export async function getRemoteOverview(server: ServerAddress, directory: string): Promise<RemoteOverview> {
  // Limits the path request alone, as getChatOverview starts a signal of its own. The two run side
  // by side, and a failure of either rejects the result.
  const signal = AbortSignal.timeout(CHAT_OVERVIEW_REQUEST_TIMEOUT_MS)
  const [overview, paths] = await Promise.all([
    getChatOverview(server),
    requestJson(server, "/path", { query: { directory }, signal }),
  ])
  return { ...overview, realDirectory: textOf(fieldsOf(paths).directory) }
}

/** Cuts one project out of its remote server's overview. */
export function sshWorkspaceOverview(
  { workspaceID, directory, remotePath }: SshProject,
  remote: RemoteOverview | undefined,
  isLoading = false,
): ChatOverview {
  const workspace = { kind: "ssh", workspaceID } as const
  const name = lastSegment(remotePath) ?? remotePath
  // Chats elsewhere on the server are left out. If /srv/app is a link to /data/app, the chats name
  // /data/app, and comparing with the given directory would find none; that directory counts only
  // while no real one is known.
  const chats = (remote?.chats ?? []).filter((chat) => chat.directory === (remote?.realDirectory || directory))
  return {
    chats: chats.map((chat) => ({ ...chat, sessionID: chat.id, workspace })),
    projects: [{ name, workspace, directory, ...(isLoading && { overviewLoading: true }) }],
  }
}
