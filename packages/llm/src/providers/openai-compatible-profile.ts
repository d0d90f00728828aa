// The providers that speak Chat Completions at a known address.
export interface Profile {
  readonly provider: string
  readonly baseURL: string
}

/**
 * `satisfies` checks each entry but keeps the exact keys in the type, so a misspelt
 * `profiles.groq` fails to compile.
 */
export const profiles = {
  baseten: { provider: "baseten", baseURL: "https://inference.baseten.co/v1" },
  cerebras: { provider: "cerebras", baseURL: "https://api.cerebras.ai/v1" },
  deepinfra: { provider: "deepinfra", baseURL: "https://api.deepinfra.com/v1/openai" },
  deepseek: { provider: "deepseek", baseURL: "https://api.deepseek.com/v1" },
  fireworks: { provider: "fireworks", baseURL: "https://api.fireworks.ai/inference/v1" },
  groq: { provider: "groq", baseURL: "https://api.groq.com/openai/v1" },
  openrouter: { provider: "openrouter", baseURL: "https://openrouter.ai/api/v1" },
  togetherai: { provider: "togetherai", baseURL: "https://api.together.xyz/v1" },
  xai: { provider: "xai", baseURL: "https://api.x.ai/v1" },
} satisfies Record<string, Profile>

/**
 * Indexed by the `provider` field and not by the key in `profiles`; the two agree for the entries
 * above. The type promises a profile for any string, but an unlisted provider gives undefined, so
 * check the result.
 */
export const byProvider: Readonly<Record<string, Profile>> = Object.fromEntries(
  Object.values(profiles).map((profile) => [profile.provider, profile]),
)
