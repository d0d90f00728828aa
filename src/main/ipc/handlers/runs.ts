// The channels that start, stop and watch the agent's work. A run's progress reaches the page through the project's
// event subscription, not through these answers.
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import type { ApprovalModes, ProjectFolder } from "../../chat/approval/approval-mode.ts"
import { abortSession, promptSession, resumeSession } from "../../chat/client/runs.ts"
import { getSessionRunStatus, listSessionRunStatuses } from "../../chat/client/sessions.ts"
import type { ChatNotifications } from "../../chat/relay/notifications.ts"
import type { Relay } from "../../chat/relay/relay.ts"
import { send } from "../../chat/relay/subscription.ts"
import { diagnosticWorkspace, type WriteDiagnostic } from "../../diagnostics/record.ts"
import { existingProjectDirectory } from "../../project-files/project-directory.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import { isUnauthorized } from "../../util/http-error.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import { promptRequest } from "../requests/agent.ts"
import { recordInput, refuse, textInput } from "../requests/input.ts"
import { sessionRequest, workspaceRef } from "../requests/workspace.ts"
import { RunStart } from "../run-start.ts"
import type { Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly workspaces: Workspaces
  readonly servers: Servers
  readonly sshWorkspaces: Pick<SshWorkspaceService, "allowSignIn">
  readonly relay: Relay
  readonly approvalModes: Pick<ApprovalModes, "createChat" | "prepareChat">
  readonly notifications: ChatNotifications
  readonly writeDiagnostic: WriteDiagnostic
}

/**
 * Reads the run's name from the raw request, for resume and abort; agent:send gets it from its own
 * parser.
 */
const runName = (value: unknown) => textInput(recordInput(value).clientRunID)

export function runHandlers(needs: Needs) {
  const { workspaces, servers, sshWorkspaces, relay, approvalModes, notifications, writeDiagnostic } = needs
  /** By name. They are kept: a page may stop a run before it has heard of its chat. */
  const starts = new Map<string, RunStart>()

  function beginStart(name: string) {
    const start = new RunStart(name)
    // A start without a name is not kept, so abort cannot find it and has to go by the session in
    // its request. A second start under the same name takes the place of the first.
    if (name) starts.set(name, start)
    return start
  }

  /** For the user's own prompt. */
  async function workingProject(value: unknown): Promise<ProjectFolder> {
    const resolved = await workspaces.resolve(value)
    // Only sending and resuming come through here. Channels that merely watch, such as
    // events:subscribe, do not allow a sign-in.
    if (resolved.workspace.kind === "ssh") await sshWorkspaces.allowSignIn(resolved.workspace.workspaceID)
    const project = { ...resolved, files: await servers.fileSteps(resolved.workspace) }
    // The folder check below looks at this machine's disk, so a project on an SSH host returns
    // before it.
    if (project.workspace.kind === "ssh") return project
    const directory = await existingProjectDirectory(project.directory)
    if (!directory) refuse("Папка этого чата больше не существует. Выберите существующую папку или удалите чат.")
    // The checked directory replaces the resolved one, so that the later steps use the folder that
    // was found to exist.
    return { ...project, directory }
  }

  async function signingOutAfter401<Answer>(work: () => Promise<Answer>) {
    try {
      return await work()
    } catch (error) {
      // A 401 has the servers check whether the sign-in was refused. The work is not tried again,
      // and the error still goes on to the page.
      if (isUnauthorized(error)) await servers.signOutIfRefused()
      throw error
    }
  }

  /** The page hears of the run before the server does, so that no event of the run can come first. */
  async function startRun({ page }: RequestContext, start: RunStart, chat: SessionRef, post: () => Promise<void>) {
    // An unnamed run leaves clientRunID out of the event instead of sending it empty.
    send(page, { type: "assistant-start", ...chat, ...(start.name && { clientRunID: start.name }) })
    // A start that was already stopped will have no completion worth a notification, so it is not
    // tracked.
    if (!start.isStopped) notifications.trackRunCompletion(page, chat)
    // Set before the post, so that an abort arriving while the post is under way finds the chat by
    // the run's name.
    start.chat = chat
    try {
      await post()
    } catch (error) {
      // The run did not start, so the tracking begun above is withdrawn before the error goes on.
      notifications.cancelRunCompletion(page, chat)
      throw error
    }
  }

  return {
    "agent:send": async (context, value) => {
      const request = promptRequest(value)
      // Registered before the first await, so that an abort sent right after the prompt already
      // finds this start.
      const start = beginStart(request.clientRunID)
      const project = await start.unlessStopped(workingProject(request.workspace))
      const { workspace, directory } = project
      // Checked before the server is ensured, so a prompt without a model does not start one.
      if (!request.modelID || !request.providerID) refuse("Выберите модель")
      const server = await start.unlessStopped(servers.ensureServer(context, workspace))
      return signingOutAfter401(async () => {
        // Without a session a new chat is created first. prepareChat then runs for new and
        // existing chats alike.
        const sessionID = request.sessionID || (await approvalModes.createChat(server, project, request.title))
        await approvalModes.prepareChat(server, project, sessionID)
        // Read once, after the last wait before the post, so that the prompt and the answer agree.
        // If the user stops during createChat, the prompt is still posted but with noReply true,
        // no completion is tracked, and the answer is the session id with isStopped true.
        const { name: run, isStopped } = start
        const post = () => promptSession(server, { sessionID, directory, run }, { ...request, noReply: isStopped })
        await startRun(context, start, { workspace, sessionID }, post)
        return { sessionID, ...(isStopped && { isStopped }) }
      })
    },
    "agent:resume": async (context, value) => {
      const chat = sessionRequest(value)
      const start = beginStart(runName(value))
      const project = await start.unlessStopped(workingProject(chat.workspace))
      const server = await start.unlessStopped(servers.serverForSession(context, chat))
      const address = { sessionID: chat.sessionID, directory: project.directory, run: start.name }
      await signingOutAfter401(async () => {
        // Unlike a send, a resume has no message to keep, so a stop is honoured up to this point
        // and the post is skipped.
        await start.unlessStopped(approvalModes.prepareChat(server, project, chat.sessionID))
        await startRun(context, start, chat, () => resumeSession(server, address))
      })
    },
    "agent:abort": async (context, value) => {
      const run = runName(value)
      const start = starts.get(run)
      // Stopping the start comes first. If isStopped then holds, that was enough and no server is
      // asked; otherwise the run has to be aborted on its server below.
      start?.stop()
      if (start?.isStopped) return true
      // The chat the start recorded is preferred, since the page may not know it yet. Without one,
      // the request must name the session itself.
      const chat = start?.chat ?? sessionRequest(value)
      const { workspace, directory } = await workspaces.resolve(chat.workspace)
      const webContentsID = context.page.id
      writeDiagnostic({ event: "agent", code: "abort-requested", ...diagnosticWorkspace(workspace), webContentsID })
      // Done before the server is contacted, so the end that the abort causes is not announced as
      // a completed run.
      notifications.cancelRunCompletion(context.page, chat)
      const server = await servers.serverForSession(context, chat)
      return abortSession(server, { sessionID: chat.sessionID, directory, run }, writeDiagnostic)
    },

    "agent:status": async (context, value) => {
      const { workspace, sessionID } = sessionRequest(value)
      const { server, directory } = await servers.openProject(context, workspace)
      return getSessionRunStatus(server, { sessionID, directory })
    },
    "agent:statuses": async (context, value) => {
      const { server, directory } = await servers.openProject(context, value)
      const statuses = await listSessionRunStatuses(server, directory)
      // Sessions without a status are dropped: a map with a status for "a" and none for "b"
      // becomes an object with the key "a" alone.
      return Object.fromEntries([...statuses].flatMap(([id, status]) => (status ? [[id, status]] : [])))
    },

    "events:subscribe": async (context, value) => {
      const project = await workspaces.resolve(value)
      const files = await servers.fileSteps(project.workspace)
      // Passed as a function, so the subscription asks for the server itself and this request does
      // not wait for one to start.
      const resolveServer = () => servers.ensureServer(context, project.workspace)
      relay.subscribeEvents({ ...project, files, page: context.page, resolveServer })
    },
    "events:unsubscribe": ({ page }, value) =>
      relay.stopEventSubscription(page.id, value === undefined ? undefined : workspaceRef(value)),

    "notifications:set-system-enabled": ({ page }, value) => {
      // A value of another type is refused, not read as false, so a malformed request cannot
      // change the setting.
      const isEnabled = typeof value === "boolean" ? value : refuse("Некорректная настройка системных уведомлений")
      notifications.setSystemNotificationsEnabled(page, isEnabled)
    },
    "notifications:set-active-chat-session": ({ page }, value) =>
      notifications.setActiveChatSession(page, sessionRequest(value)),
  } satisfies Handlers
}
