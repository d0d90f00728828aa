// What a model of the Responses API takes, as far as its id tells.
export type SystemMessageMode = "system" | "developer" | "remove"

export const getResponsesModelConfig = (modelId: string) => {
  // The exclusion applies to each check made with `is`, so "gpt-5-chat" models get plain "system"
  // messages and neither kind of special processing.
  const is = (...prefixes: ReadonlyArray<string>) =>
    !modelId.startsWith("gpt-5-chat") && prefixes.some((prefix) => modelId.startsWith(prefix))
  const isReasoningModel = is("o", "gpt-5", "codex-", "computer-use")
  const role = isReasoningModel ? "developer" : "system"
  // These two also match "o" and count as reasoning models, so "remove" has to win over `role`.
  const systemMessageMode: SystemMessageMode = is("o1-mini", "o1-preview") ? "remove" : role
  return {
    isReasoningModel,
    systemMessageMode,
    supportsFlexProcessing: is("o3", "o4-mini", "gpt-5"),
    supportsPriorityProcessing: is("gpt-4", "o3", "o4-mini", "gpt-5") && !is("gpt-5-nano"),
  } as const
}
