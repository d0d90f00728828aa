// The reasoning efforts that each generation of OpenAI's models takes, from the lowest to the highest.

export const WIDELY_SUPPORTED_EFFORTS = ["low", "medium", "high"]
export const OPENAI_EFFORTS = ["none", "minimal", "low", "medium", "high", "xhigh"]
const OPENAI_GPT5_1_EFFORTS = ["none", "low", "medium", "high"]
const OPENAI_GPT5_2_PLUS_EFFORTS = ["none", "low", "medium", "high", "xhigh"]
const OPENAI_GPT5_PRO_EFFORTS = ["high"]
const OPENAI_GPT5_PRO_2_PLUS_EFFORTS = ["medium", "high", "xhigh"]
const OPENAI_GPT5_CHAT_EFFORTS = ["medium"]
const OPENAI_GPT5_CODEX_XHIGH_EFFORTS = ["low", "medium", "high", "xhigh"]
const OPENAI_GPT5_CODEX_3_PLUS_EFFORTS = ["none", "low", "medium", "high", "xhigh"]

// Models released from these days on take the effort.
const OPENAI_NONE_EFFORT_RELEASE_DATE = "2025-11-13"
export const OPENAI_XHIGH_EFFORT_RELEASE_DATE = "2025-12-04"

const GPT5_FAMILY_RE = /(?:^|\/)gpt-5(?:[.-]|$)/
// At most two digits: what follows gpt-5 may also be the day of a snapshot, as in gpt-5-2025-08-07.
const GPT5_VERSION_RE = /(?:^|\/)gpt-5[.-](\d{1,2})(?:[.-]|$)/
const GPT5_PRO_RE = /(?:^|\/)gpt-5[.-]?pro(?:[.-]|$)/
const GPT5_VERSIONED_PRO_RE = /(?:^|\/)gpt-5[.-]\d+[.-]pro(?:[.-]|$)/

/** 2 for gpt-5.2; 0 for models that came before the numbers. */
const gpt5Version = (id: string) => Number(GPT5_VERSION_RE.exec(id)?.[1] ?? 0)

export const openaiReasoningEfforts = (modelID: string, releaseDate: string): ReadonlyArray<string> => {
  const id = modelID.toLowerCase()
  if (id.includes("deep-research")) return ["medium"]
  return (
    gpt5ReasoningEfforts(id) ?? [
      ...(releaseDate >= OPENAI_NONE_EFFORT_RELEASE_DATE ? ["none"] : []),
      ...(GPT5_FAMILY_RE.test(id) ? ["minimal"] : []),
      ...WIDELY_SUPPORTED_EFFORTS,
      ...(releaseDate >= OPENAI_XHIGH_EFFORT_RELEASE_DATE ? ["xhigh"] : []),
    ]
  )
}

/** For gateways, which tell no release date and take every effort. */
export const openaiCompatibleReasoningEfforts = (modelID: string): ReadonlyArray<string> =>
  gpt5ReasoningEfforts(modelID.toLowerCase()) ?? OPENAI_EFFORTS

const gpt5ReasoningEfforts = (id: string) =>
  gpt5ChatReasoningEfforts(id) ??
  (GPT5_PRO_RE.test(id) ? OPENAI_GPT5_PRO_EFFORTS : undefined) ??
  gpt5CodexReasoningEfforts(id) ??
  versionedGpt5ReasoningEfforts(id)

const gpt5ChatReasoningEfforts = (id: string) => {
  if (!GPT5_FAMILY_RE.test(id) || !id.includes("-chat")) return undefined
  return gpt5Version(id) ? OPENAI_GPT5_CHAT_EFFORTS : []
}

const gpt5CodexReasoningEfforts = (id: string) => {
  if (!GPT5_FAMILY_RE.test(id) || !id.includes("codex")) return undefined
  const version = gpt5Version(id)
  if (version >= 3) return OPENAI_GPT5_CODEX_3_PLUS_EFFORTS
  return version === 2 || id.includes("codex-max") ? OPENAI_GPT5_CODEX_XHIGH_EFFORTS : WIDELY_SUPPORTED_EFFORTS
}

const versionedGpt5ReasoningEfforts = (id: string) => {
  if (GPT5_VERSIONED_PRO_RE.test(id)) return OPENAI_GPT5_PRO_2_PLUS_EFFORTS
  const version = gpt5Version(id)
  if (!version) return undefined
  return version === 1 ? OPENAI_GPT5_1_EFFORTS : OPENAI_GPT5_2_PLUS_EFFORTS
}
