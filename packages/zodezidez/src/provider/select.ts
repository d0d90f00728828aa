// Chooses a model where nobody named one.
import type { Info, Model } from "./record.ts"

export const smallModelFamilyPriority = ["gemini-flash", "gpt-nano", "claude-haiku"]

const families = (id: string) => {
  if (id.startsWith("zodezidez")) return ["gpt-nano"]
  if (id.startsWith("github-copilot")) return ["gpt-mini", "gemini-flash", "gpt-nano", "claude-haiku"]
  return smallModelFamilyPriority
}

const descending = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0)

/** The newest small model of a provider, for titles and other quick tasks. */
export const smallModel = ({ id, models, options }: Info): Model | undefined => {
  // What Azure calls a model is up to the user, and the model may not be deployed.
  if (id === "azure" || id === "azure-cognitive-services") return undefined
  const newest = Object.values(models).toSorted(
    (a, b) => descending(a.release_date, b.release_date) || descending(a.id, b.id),
  )
  const pick = id === "amazon-bedrock" ? inRegion(options.region) : (candidates: Array<Model>) => candidates[0]
  for (const family of families(id)) {
    const found = pick(newest.filter((model) => model.family === family))
    if (found) return found
  }
  return undefined
}

const groups = ["global.", "us.", "eu."]

/** Bedrock's ids name the regions that serve the model. */
const inRegion = (region: unknown) => (candidates: Array<Model>) => {
  const group = typeof region === "string" ? `${region.split("-", 1)[0]}.` : ""
  return (
    candidates.find(({ id }) => id.startsWith("global.")) ??
    (groups.includes(group) ? candidates.find(({ id }) => id.startsWith(group)) : undefined) ??
    candidates.find(({ id }) => !groups.some((prefix) => id.startsWith(prefix)))
  )
}
