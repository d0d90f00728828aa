// The inference routers of a DigitalOcean account. Each is offered as a model; their list is kept with the credential.
import * as Settings from "@zodezidez/core/oauth/settings"
import { USER_AGENT } from "@zodezidez/core/oauth/tokens"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { Model } from "@zodezidez-ai/plugin"

export interface Router {
  readonly name: string
  readonly uuid?: unknown
  readonly description?: unknown
}

const routersIn = (list: unknown): Array<Router> =>
  (Array.isArray(list) ? list : [])
    .filter(isRecord)
    .flatMap(({ name, uuid, description }) => (typeof name === "string" ? [{ name, uuid, description }] : []))

export const listRouters = async (token: string) => {
  const response = await fetch(`${Settings.digitalOceanApi()}/v2/gen-ai/models/routers`, {
    headers: { Authorization: `Bearer ${token}`, Accept: "application/json", "User-Agent": USER_AGENT },
    signal: AbortSignal.timeout(10_000),
  })
  if (!response.ok) throw new Error(`Failed to list routers: ${response.status}`)
  return routersIn(parseRecord(await response.text())?.model_routers)
}

/** The members of a credential's metadata that hold a list. */
export const routerMetadata = (routers: ReadonlyArray<Router>) => ({
  routers: JSON.stringify(routers),
  routers_fetched_at: String(Date.now()),
})

export const storedRouters = (text = "") => {
  try {
    return routersIn(JSON.parse(text))
  } catch {
    return []
  }
}

export const routerModel = ({ name }: Router): Model => {
  const id = `router:${name}`
  const text = { text: true, audio: false, image: false, video: false, pdf: false }
  return {
    id,
    providerID: "digitalocean",
    name,
    family: "digitalocean-inference-routers",
    api: { id, url: `${Settings.digitalOceanInference()}/v1`, npm: "@ai-sdk/openai-compatible" },
    status: "active",
    headers: {},
    options: {},
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    limit: { context: 128_000, output: 8192 },
    capabilities: {
      temperature: true,
      reasoning: false,
      attachment: false,
      toolcall: true,
      input: text,
      output: text,
      interleaved: false,
    },
    release_date: "",
    variants: {},
  }
}
