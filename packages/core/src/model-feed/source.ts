// Where the model catalogue comes from and what is taken from an answer. The maker's own gateway lists its own models
// only; any other source publishes a document of many providers.
import { isPlainObject, own } from "../util/merge.ts"
import type * as ModelFeed from "./record.ts"

export type Catalogue = Readonly<Record<string, ModelFeed.Provider>>

export interface Source {
  readonly url: string
  /** Whether it is the maker's gateway. */
  readonly isOwn: boolean
  /** The providers of an answer; none when it can't be used. */
  readonly read: (answer: unknown) => Catalogue
}

/** A text that is a catalogue by chance, such as an error in JSON, has no entry that passes. */
export const usableProviders = (document: unknown): Catalogue => {
  if (!isPlainObject(document)) return {}
  const isProvider = (value: unknown) =>
    isPlainObject(value) && typeof value.id === "string" && isPlainObject(value.models)
  return Object.fromEntries(Object.entries(document).filter(([, value]) => isProvider(value))) as Catalogue
}

const withoutSlashes = (address: string) => address.replace(/\/+$/, "")

export const makeSource = (address: string, gateway: string | undefined, client: string): Source => {
  const base = withoutSlashes(address)
  if (!gateway || base !== withoutSlashes(gateway)) {
    return { url: `${base}/api.json`, isOwn: false, read: usableProviders }
  }
  return {
    url: `${base}/v1/models?client=${encodeURIComponent(client)}`,
    isOwn: true,
    read: (answer) => onlyVeltoProvider(usableProviders(answer), base) ?? modelList(answer, base),
  }
}

const id = "zodezidez"
const name = "Velto Provider"
const env = ["ZODEZIDEZ_API_KEY"]

const onlyVeltoProvider = (catalogue: Catalogue, base: string): Catalogue | undefined => {
  const provider = own(catalogue, id)
  if (!provider || Object.keys(provider.models).length === 0) return undefined
  return { [id]: { ...provider, id, name, api: `${base}/v1`, env: provider.env?.length ? provider.env : env } }
}

/** The gateway may also answer with a bare list of model names. */
const modelList = (answer: unknown, base: string): Catalogue => {
  const items = isPlainObject(answer) && Array.isArray(answer.data) ? answer.data : []
  const models = items.filter((item) => typeof item?.id === "string").map((item) => [item.id, listedModel(item)])
  if (models.length === 0) return {}
  return { [id]: { id, name, api: `${base}/v1`, env, npm: "@ai-sdk/openai", models: Object.fromEntries(models) } }
}

const listedModel = (item: { readonly id: string; readonly [key: string]: unknown }): ModelFeed.Model => {
  const listed = item.supportsReasoningEffort
  const efforts = Array.isArray(listed) ? listed.filter((effort) => typeof effort === "string") : []
  return {
    id: item.id,
    name: typeof item.name === "string" ? item.name : item.id,
    family: id,
    release_date: "",
    attachment: true,
    reasoning: efforts.length > 0,
    temperature: true,
    tool_call: true,
    modalities: { input: ["text", "image"], output: ["text"] },
    limit: { context: 128_000, output: 16_384 },
    ...(efforts.length > 0 && {
      variants: Object.fromEntries(efforts.map((effort) => [effort, { reasoningEffort: effort }])),
    }),
  }
}
