// A small host inside the page, enough to run the real controllers: it keeps chats and histories, takes prompts and
// answers requests. The test plays the agent, and scripts whatever else its screen asks for.
import type { RunEvent } from "../../bridge/records/run-event.ts"
import { sameWorkspace } from "../../bridge/records/workspace.ts"
import { accountModel, chatInfo, chatProject, userMessage, workspace } from "./records.ts"
import { type HostRecords, historyPage, ScriptedAgent } from "./scripted-agent.ts"
import { type DesktopScript, scriptDesktop } from "./scripted-desktop.ts"

export * from "./records.ts"

export type TestDesktop = ReturnType<typeof createDesktop>

/** Replaces the bridge. `script` adds methods or replaces the host's own. */
export function createDesktop(records: Partial<HostRecords> = {}, script: DesktopScript = {}) {
  const host: HostRecords = {
    projects: [chatProject(workspace.directory)],
    chats: [],
    histories: {},
    statuses: {},
    reverts: {},
    parents: {},
    questions: [],
    permissions: [],
    ...records,
  }
  const agents = new Map<string, ScriptedAgent>()
  const push = (event: RunEvent) => bridge.emit("onRunEvent", structuredClone(event))

  function agent(sessionID: string) {
    const chat = host.chats.find((listed) => listed.sessionID === sessionID)
    const found =
      agents.get(sessionID) ?? new ScriptedAgent({ workspace: chat?.workspace ?? workspace, sessionID }, host, push)
    agents.set(sessionID, found)
    return found
  }

  const standard = { ...appMethods(host), ...chatMethods(host), ...runMethods(host, agent) }
  const methods: DesktopScript = { ...standard, ...script }
  const bridge = scriptDesktop(methods)

  return {
    ...bridge,
    host,
    agent,
    push,
    /** The host's own methods, for a replacement that wraps or brings back one of them. */
    standard,
    script: (more: DesktopScript) => void Object.assign(methods, more),

    /** Calls of that method do their work at once, but are answered only when the returned function is called. */
    hold(name: keyof DesktopScript) {
      const method = methods[name] as (...args: unknown[]) => unknown
      const gate = Promise.withResolvers<void>()
      const held = async (...args: unknown[]) => (await Promise.all([method(...args), gate.promise]))[0]
      Object.assign(methods, { [name]: held })
      return () => {
        Object.assign(methods, { [name]: method })
        gate.resolve()
      }
    },
  }
}

/** A script entry that fails as the host would. */
export const failWith = (message: string) => () => Promise.reject(new Error(message))

/** What was taken back goes as work goes on. */
function finishRevert({ histories, reverts }: HostRecords, sessionID: string) {
  const index = histories[sessionID]?.findIndex(({ id }) => id === reverts[sessionID]) ?? -1
  if (index >= 0) histories[sessionID] = histories[sessionID]!.slice(0, index)
  delete reverts[sessionID]
}

const appMethods = (host: HostRecords) =>
  ({
    getPlatform: () => "linux",
    getAppVersion: () => "1.0.0",
    getDefaultDirectory: () => host.projects[0]?.directory ?? workspace.directory,
    ensureServerReady: () => ({ url: "http://127.0.0.1:4096" }),
    listVeltoModels: () => [accountModel("test-model")],
    listAgents: () => [{ id: "build" }, { id: "plan" }],
    listSkills: () => [],
    getApprovalMode: () => "approve",
    listGitBranches: () => undefined,
    listGitWorktrees: () => undefined,
    setActiveChatSession: () => {},
    setSystemNotificationsEnabled: () => {},
    subscribeEvents: () => {},
    unsubscribeEvents: () => {},
  }) satisfies DesktopScript

const chatMethods = (host: HostRecords) =>
  ({
    getChatOverview: () => structuredClone({ chats: host.chats, projects: host.projects }),
    listMessages: ({ sessionID, before }) => historyPage(host, sessionID, before),
    listChildSessions: ({ sessionID }) => Object.keys(host.parents).filter((id) => host.parents[id] === sessionID),
    getChatParentID: ({ sessionID }) => host.parents[sessionID],
    getChatContextUsage: () => undefined,
    revertChatMessage({ sessionID, messageID }) {
      host.reverts[sessionID] = messageID
      return { revertMessageID: messageID }
    },
    deleteChatMessage({ sessionID, messageID }) {
      host.histories[sessionID] = host.histories[sessionID]?.filter(({ id }) => id !== messageID) ?? []
      return true
    },
    renameChat({ sessionID }, title) {
      host.chats = host.chats.map((chat) => (chat.sessionID === sessionID ? { ...chat, title } : chat))
      return chatInfo(
        sessionID,
        host.chats.find((chat) => chat.sessionID === sessionID),
      )
    },
    deleteChat({ sessionID }) {
      host.chats = host.chats.filter((chat) => chat.sessionID !== sessionID)
      return true
    },
  }) satisfies DesktopScript

function runMethods(host: HostRecords, agent: (sessionID: string) => ScriptedAgent) {
  function resolve(
    kind: "question" | "permission",
    { sessionID, requestID }: { sessionID: string; requestID: string },
  ) {
    if (![...host.questions, ...host.permissions].some(({ id }) => id === requestID)) throw new Error("Not found")
    host.questions = host.questions.filter(({ id }) => id !== requestID)
    host.permissions = host.permissions.filter(({ id }) => id !== requestID)
    agent(sessionID).push({ type: `${kind}-resolved`, requestID })
    return true
  }

  return {
    /** New chats are "ses_1", "ses_2" and so on, counting all listed chats. */
    async sendPrompt({ workspace, sessionID: existing, messageID, prompt, title = "Новый чат", clientRunID }) {
      // Events never arrive within the call that causes them.
      await Promise.resolve()
      const sessionID = existing || `ses_${host.chats.length + 1}`
      const directory = host.projects.find((project) => sameWorkspace(project.workspace, workspace))?.directory
      if (!existing)
        host.chats = [chatInfo(sessionID, { title, workspace, ...(directory && { directory }) }), ...host.chats]
      agent(sessionID).push({ type: "assistant-start", clientRunID })
      finishRevert(host, sessionID)
      host.histories[sessionID] = [...(host.histories[sessionID] ?? []), userMessage(messageID, prompt)]
      agent(sessionID).start()
      return { sessionID }
    },
    resumeSession: ({ sessionID }) => agent(sessionID).start(),
    abortPrompt({ sessionID }) {
      // As the agent server does: waiting permissions are withdrawn without an event.
      host.permissions = host.permissions.filter(
        (request) => ![request.sessionID, host.parents[request.sessionID]].includes(sessionID),
      )
      setTimeout(() => agent(sessionID).finish({ message: "Aborted", kind: "stop" }))
      return true
    },
    getRunStatus: ({ sessionID }) => host.statuses[sessionID] ?? "idle",
    listRunStatuses: () => ({ ...host.statuses }),
    listPendingQuestions: () => [...host.questions],
    listPendingPermissions: () => [...host.permissions],
    answerQuestion: (request) => resolve("question", request),
    rejectQuestion: (request) => resolve("question", request),
    replyToPermission: (request) => resolve("permission", request),
  } satisfies DesktopScript
}
