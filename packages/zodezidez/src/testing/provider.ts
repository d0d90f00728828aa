// Model records for tests: say what matters, the rest is a plain chat model.
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import type { Model } from "../provider/record.ts"

interface Traits extends Partial<Omit<Model, "id" | "providerID" | "api" | "capabilities" | "limit">> {
  /** The name in the registry; without it, the name in requests. */
  readonly id?: string
  readonly providerID?: string
  readonly npm?: string
  readonly url?: string
  readonly output?: number
  readonly capabilities?: Partial<Model["capabilities"]>
}

/** A model by its name in requests. */
export const model = (apiID: string, traits: Traits = {}): Model => {
  const { id = apiID, providerID = "provider", npm = "@ai-sdk/openai-compatible", url = "" } = traits
  const { output = 64_000, capabilities, ...others } = traits
  const text = { text: true, audio: false, image: false, video: false, pdf: false }
  return {
    name: apiID,
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    status: "active",
    options: {},
    headers: {},
    release_date: "",
    ...others,
    id: ModelV2.ID.make(id),
    providerID: ProviderV2.ID.make(providerID),
    api: { id: apiID, url, npm },
    limit: { context: 200_000, output },
    capabilities: {
      temperature: true,
      reasoning: true,
      attachment: true,
      toolcall: true,
      input: text,
      output: text,
      interleaved: false,
      ...capabilities,
    },
  }
}
