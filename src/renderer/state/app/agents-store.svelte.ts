// The agent of the next prompt. A pick among the project's agents holds within its scope: one chat, or one draft.
import type { AgentInfo } from "../../../bridge/records/chat.ts"
import { isUsableWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { errorMessage } from "../errors.ts"
import { projectModes } from "../project/project-modes.ts"

const defaultAgentID = "build"
const noAgents: AgentInfo[] = []

export class AgentsStore {
  readonly #workspace: () => WorkspaceTarget
  #preferredID = $state("")
  #scope = ""

  constructor(workspace: () => WorkspaceTarget) {
    this.#workspace = workspace
  }

  get agents() {
    return this.#listed?.value ?? noAgents
  }
  get loading() {
    return this.#listed?.isAwaited ?? false
  }
  get error() {
    const error = this.#listed?.error
    return error ? errorMessage(error, "Не удалось загрузить агентов") : ""
  }

  /** The pick, unless the project has lost that agent. */
  get agentID() {
    const { agents } = this
    const wanted = this.#preferredID || defaultAgentID
    const offered =
      agents.find(({ id }) => id === wanted) ??
      // By which older chats remember it.
      agents.find(({ name }) => name === wanted) ??
      agents.find(({ id }) => id === defaultAgentID)
    return (offered ?? agents[0])?.id ?? wanted
  }

  refresh = () => this.#listed?.refresh()

  select(agentID: string) {
    if (this.agents.some(({ id }) => id === agentID)) this.#preferredID = agentID
  }

  setScope(scope: string, keepSelection = false) {
    if (scope === this.#scope) return
    this.#scope = scope
    this.#preferredID = keepSelection ? this.agentID : ""
  }

  useSessionAgent(agentID = "") {
    this.#preferredID = agentID
  }

  get #listed() {
    const workspace = this.#workspace()
    return isUsableWorkspace(workspace) ? projectModes(workspace).agents : undefined
  }
}
