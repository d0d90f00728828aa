// The agents of the current project and the user's pick. A pick holds within its scope: one chat, or one draft.
import type { AgentInfo } from "../../../bridge/records/chat.ts"
import { type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../desktop-api.ts"
import { errorMessage } from "../errors.ts"
import { Latest } from "../latest.ts"

const defaultAgentID = "build"

export class AgentsStore {
  agents = $state.raw<AgentInfo[]>([])
  agentID = $state("")
  loading = $state(false)
  error = $state("")
  readonly #report: (message: string) => void
  readonly #loads = new Latest()
  #preferredID = ""
  #scope = ""
  #workspaceKey = ""

  constructor(report: (message: string) => void) {
    this.#report = report
  }

  async refresh(workspace: WorkspaceTarget) {
    const isLatest = this.#loads.begin()
    if (workspaceKey(workspace) !== this.#workspaceKey) this.agents = []
    this.#workspaceKey = workspaceKey(workspace)
    this.loading = true
    this.error = ""
    try {
      const agents = await desktopApi.listAgents(workspace)
      if (!isLatest()) return
      this.agents = agents
      this.#reconcilePick()
    } catch (error) {
      if (!isLatest()) return
      this.error = errorMessage(error, "Не удалось загрузить агентов")
      this.#report(this.error)
    }
    this.loading = false
  }

  select(agentID: string) {
    if (this.#isListed(agentID)) this.#prefer(agentID)
  }

  setScope(scope: string, keepSelection = false) {
    if (scope === this.#scope) return
    this.#scope = scope
    this.#prefer(keepSelection ? this.agentID : "")
  }

  useSessionAgent(agentID = "") {
    this.#prefer(agentID)
  }

  destroy() {
    this.#loads.invalidate()
  }

  #prefer(agentID: string) {
    this.#preferredID = agentID
    this.#reconcilePick()
  }

  #reconcilePick() {
    const preferred = this.#preferredID
    if (preferred && (this.agents.length === 0 || this.#isListed(preferred))) this.agentID = preferred
    else if (this.#isListed(defaultAgentID)) this.agentID = defaultAgentID
    else this.agentID = this.agents[0]?.id ?? this.agentID
  }

  #isListed(agentID: string) {
    return this.agents.some(({ id }) => id === agentID)
  }
}
