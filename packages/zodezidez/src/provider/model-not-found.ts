// The answer to a model that isn't there: an error that names the nearest ones that are.
import { own } from "@zodezidez/core/util/merge"
import { Schema } from "effect"
import fuzzysort from "fuzzysort"
import type { Info } from "./record.ts"

const most = 3

export class ProviderModelNotFoundError extends Schema.TaggedError<ProviderModelNotFoundError>()(
  "ProviderModelNotFoundError",
  {
    providerID: Schema.String,
    modelID: Schema.String,
    suggestions: Schema.optional(Schema.Array(Schema.String)),
    cause: Schema.optional(Schema.Defect()),
  },
) {
  override get message() {
    const missing = `Model not found: ${this.providerID}/${this.modelID}.`
    return this.suggestions?.length ? `${missing} Did you mean: ${this.suggestions.join(", ")}?` : missing
  }
}

type Providers = Readonly<Record<string, Info>>

/** Call it when `providers` has no such provider, or the provider no such model. */
export const modelNotFound = (lookup: {
  readonly providerID: string
  readonly modelID: string
  /** Those that can be used. */
  readonly providers: Providers
  /** All that the catalogue knows. */
  readonly catalog: Providers
  readonly experimental: boolean
}) => {
  const { providerID, modelID, providers, catalog, experimental } = lookup
  const near = (source: Providers) => modelSuggestions(own(source, providerID), modelID, experimental)
  const known = Object.hasOwn(providers, providerID) || Object.hasOwn(catalog, providerID)
  const ids = [...new Set([...Object.keys(catalog), ...Object.keys(providers)])]
  const usable = near(providers)
  const suggestions = !known ? fuzzy(providerID, ids) : usable.length > 0 ? usable : near(catalog)
  return new ProviderModelNotFoundError({ providerID, modelID, suggestions })
}

/** Ids that hold all characters of the wanted one in order; failing that, ids that share words with it. */
export const modelSuggestions = (provider: Info | undefined, modelID: string, experimental: boolean) => {
  const candidates = Object.entries(provider?.models ?? {})
    .filter(([, { status }]) => status !== "deprecated" && (status !== "alpha" || experimental))
    .map(([id]) => id)
  const found = fuzzy(modelID, candidates)
  return found.length > 0 ? found : sharingWords(modelID, candidates)
}

const fuzzy = (text: string, candidates: ReadonlyArray<string>) =>
  fuzzysort.go(text, candidates, { limit: most, threshold: 0 }).map(({ target }) => target)

const sharingWords = (text: string, candidates: ReadonlyArray<string>) => {
  const words = text
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length >= 2)
  const score = (id: string) => words.filter((word) => id.toLowerCase().includes(word)).length
  return candidates
    .map((id) => ({ id, score: score(id) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || (a.id < b.id ? -1 : 1))
    .slice(0, most)
    .map(({ id }) => id)
}
