// The channels about chats as they are stored: lists, histories, renaming, reverting and deleting.
import { deleteMessage, getSessionContextUsage, listMessages } from "../../chat/client/messages.ts"
import { summarizeSession } from "../../chat/client/runs.ts"
import {
  deleteChat,
  deleteIdleChats,
  getSession,
  getSessionParentID,
  listChats,
  listChildSessions,
  renameChat,
} from "../../chat/client/sessions.ts"
import { getSessionRevertMessageID } from "../../chat/model/chat-info.ts"
import { present } from "../../chat/model/loose.ts"
import { getChatOverview, mergeChatOverviews } from "../../chat/overview/chat-overview.ts"
import type { SshOverviewHydrator } from "../../chat/overview/ssh-overview.ts"
import { revertSession } from "../../chat/revert/revert-session.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import { existingProjectDirectory } from "../../project-files/project-directory.ts"
import type { LocalServer } from "../../server/local-server.ts"
import type { Shell } from "../../shell/contract.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import { defaultDirectory } from "../../util/default-directory.ts"
import type { Handlers } from "../handler.ts"
import { messageRequest } from "../requests/agent.ts"
import { contextUsageModel } from "../requests/chat.ts"
import { recordInput, refuse, requiredName, textInput } from "../requests/input.ts"
import { sessionRequest } from "../requests/workspace.ts"
import type { Servers } from "../servers.ts"

/**
 * The picks bound what the handlers may touch, so a caller can pass a plain object that has just
 * these members.
 */
interface Needs {
  readonly shell: Pick<Shell, "app">
  readonly servers: Servers
  readonly localServer: Pick<LocalServer, "ensureLocalServer">
  readonly sshWorkspaces: Pick<SshWorkspaceService, "list">
  readonly sshOverview: SshOverviewHydrator
  readonly writeDiagnostic: WriteDiagnostic
}

/**
 * Returns a table from channel name to handler. Handlers for a single chat read the page's input
 * first, then find the server, then make the call, so input that is refused there starts nothing.
 * `satisfies` checks the table against Handlers and still keeps the exact result type of each
 * channel.
 */
export function chatHandlers(needs: Needs) {
  const { shell, servers, localServer, sshWorkspaces, sshOverview, writeDiagnostic } = needs
  // openProject also yields the directory, so it serves the calls that must pass one on. Where the
  // session ID is enough, serverForSession is used instead.
  const { openProject, ensureServer, serverForSession } = servers
  // A function, so the app's paths are read when a list is asked for and not when the table is
  // built.
  const defaultProject = () => ({
    kind: "local",
    directory: defaultDirectory({ packaged: shell.app.isPackaged, root: shell.app.paths.root }),
  })

  return {
    "chats:list": async (context, value) => {
      // Null and undefined both mean the default project; any other value goes to openProject as
      // it came.
      const { server, workspace, directory } = await openProject(context, value ?? defaultProject())
      // The workspace is the one openProject returned, not the raw value, and it replaces a field
      // of that name in the chat.
      return (await listChats(server, directory)).map((chat) => ({ ...chat, workspace }))
    },
    "chats:overview": async ({ page }) => {
      // Both sides start together, and a failure of either one fails the whole overview.
      const [local, remote] = await Promise.all([
        localServer.ensureLocalServer(page).then(getChatOverview),
        sshWorkspaces.list(),
      ])
      // The local overview comes first, then the SSH projects in the order of their list. Without
      // SSH projects the merge gets the local one alone.
      return mergeChatOverviews([local, ...remote.map((project) => sshOverview.overview(project))])
    },
    "chats:delete-idle": async (context, value) => deleteIdleChats(await ensureServer(context, value)),

    "chat:messages": async (context, value) => {
      const chat = sessionRequest(value)
      // The paging mark is no part of the session request, so it is read from the raw value.
      const before = textInput(recordInput(value).before)
      const server = await serverForSession(context, chat)
      // The session is read beside the messages because the revert mark is taken from it. If
      // either read fails, the call fails and no diagnostic is written.
      const [history, session] = await Promise.all([
        listMessages(server, chat.sessionID, { before }),
        getSession(server, chat.sessionID),
      ])
      // Counts the messages of this answer, which with `before` given need not be the whole chat.
      const count = history.messages.length
      writeDiagnostic({ event: "chat-history", code: "chat-history-loaded", webContentsID: context.page.id, count })
      return { ...history, ...present({ revertMessageID: getSessionRevertMessageID(session) }) }
    },
    "chat:children": async (context, value) => {
      const chat = sessionRequest(value)
      return listChildSessions(await serverForSession(context, chat), chat.sessionID)
    },
    "chat:parent": async (context, value) => {
      const chat = sessionRequest(value)
      return getSessionParentID(await serverForSession(context, chat), chat.sessionID)
    },
    "chat:context-usage": async (context, value) => {
      const { workspace, sessionID } = sessionRequest(value)
      const { server, directory } = await openProject(context, workspace)
      // Of a removed worktree the chats remain, but the server lists no models for it.
      if (workspace.kind === "local" && !(await existingProjectDirectory(directory))) return undefined
      // SSH projects get here without the directory check above, which is made for local ones
      // alone.
      return getSessionContextUsage(server, { sessionID, directory })
    },

    "chat:summarize": async (context, value) => {
      const { workspace, sessionID } = sessionRequest(value)
      // Checked before the project is opened, so a missing model is refused without any work on a
      // server.
      const model = contextUsageModel(value) ?? refuse("Выберите модель")
      const { server, directory } = await openProject(context, workspace)
      // Awaited but not returned: the page learns of success or failure and gets no value.
      await summarizeSession(server, { sessionID, directory }, model)
    },
    "chat:revert": async (context, value) => {
      const request = messageRequest(value)
      const { server, directory } = await openProject(context, request.workspace)
      // The directory comes last in the spread, so the one openProject found wins over any in the
      // request.
      return revertSession(server, { ...request, directory }, writeDiagnostic)
    },
    "chat:message-delete": async (context, value) => {
      const { workspace, sessionID, messageID } = messageRequest(value)
      const { server, directory } = await openProject(context, workspace)
      return deleteMessage(server, { sessionID, directory }, messageID)
    },
    "chat:delete": async (context, value) => {
      const chat = sessionRequest(value)
      return deleteChat(await serverForSession(context, chat), chat.sessionID)
    },
    "chat:rename": async (context, value, given) => {
      const chat = sessionRequest(value)
      // The new title is the channel's second argument, apart from the session in `value`. It is
      // checked before a server is looked for.
      const title = requiredName(given, "Название чата не указано")
      const renamed = await renameChat(await serverForSession(context, chat), chat.sessionID, title)
      // Gives the renamed chat its workspace, as chats:list does, here from the request itself.
      return { ...renamed, workspace: chat.workspace }
    },
  } satisfies Handlers
}
