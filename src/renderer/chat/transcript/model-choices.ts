// The model and the agent that a composer offers. The main chat and each side chat have their own.
import type { AccountModel } from "../../../bridge/records/account.ts"
import type { AgentInfo } from "../../../bridge/records/chat.ts"

export interface ModelChoices {
  models: AccountModel[]
  modelID: string
  reasoningEffort: string
  modelsLoading: boolean
  modelsError: string
  agents: AgentInfo[]
  agentID: string
  agentsLoading: boolean
  agentsError: string
  selectModel: (modelID: string) => void
  selectReasoningEffort: (effort: string) => void
  selectAgent: (agentID: string) => void
}

/** A plain record that can be spread into properties; a controller's getters cannot. */
export const modelChoicesOf = (source: Partial<ModelChoices>): Partial<ModelChoices> => ({
  models: source.models,
  modelID: source.modelID,
  reasoningEffort: source.reasoningEffort,
  modelsLoading: source.modelsLoading,
  modelsError: source.modelsError,
  agents: source.agents,
  agentID: source.agentID,
  agentsLoading: source.agentsLoading,
  agentsError: source.agentsError,
  selectModel: source.selectModel,
  selectReasoningEffort: source.selectReasoningEffort,
  selectAgent: source.selectAgent,
})
