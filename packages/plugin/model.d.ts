// Providers and their models as the server knows them. Plugins may change what they are given.

export interface Prices {
  input: number
  output: number
  cache: { read: number; write: number }
}

export interface Modalities {
  text: boolean
  audio: boolean
  image: boolean
  video: boolean
  pdf: boolean
}

export interface Model {
  id: string
  providerID: string
  api: {
    /** The model's name in requests. */
    id: string
    url: string
    /** The SDK package that serves the model. */
    npm: string
    endpoint?: "responses" | "chat" | "messages" | undefined
  }
  name: string
  family?: string | undefined
  capabilities: {
    temperature: boolean
    reasoning: boolean
    attachment: boolean
    toolcall: boolean
    input: Modalities
    output: Modalities
    interleaved: boolean | { field: string }
  }
  /** US dollars for a million tokens. */
  cost: Prices & {
    /** Prices once the context holds more than `size` tokens. */
    tiers?: Array<Prices & { tier: { type: "context"; size: number } }> | undefined
    experimentalOver200K?: Prices | undefined
  }
  /** In tokens. */
  limit: { context: number; input?: number | undefined; output: number }
  status: "alpha" | "beta" | "deprecated" | "active"
  options: Record<string, any>
  headers: Record<string, string>
  release_date: string
  variants?: Record<string, Record<string, any>> | undefined
}

export interface Provider {
  id: string
  name: string
  source: "env" | "config" | "custom" | "api"
  /** Variables that may hold the provider's key. */
  env: Array<string>
  key?: string | undefined
  /** For the SDK package. */
  options: Record<string, any>
  models: Record<string, Model>
}
