// Sign-in to the maker's own model gateway with an API key.
import type { Model, Plugin } from "@zodezidez-ai/plugin"

/** The gateway's address is a setting of the deployment. A path in it stays, as for the model catalogue. */
const gatewayUrl = () => {
  // Read on every call, so a change of the environment counts from the next call on.
  const address = process.env.ZODEZIDEZ_GATEWAY_URL
  return address ? `${address.replace(/\/+$/, "")}/v1` : undefined
}

/**
 * Fills in blanks on a copy, so a model's own package and address win. Without a gateway the
 * address is empty instead of an error, which keeps the models listable.
 */
const complete = (model: Model): Model => {
  const { api } = model
  return {
    ...model,
    api: { ...api, npm: api.npm || "@ai-sdk/openai-compatible", url: api.url || (gatewayUrl() ?? "") },
  }
}

export const VeltoAuthPlugin: Plugin = () => {
  // Read once, when the plugin is made. Without it the prompt has no placeholder.
  const prefix = process.env.ZODEZIDEZ_GATEWAY_KEY_PREFIX
  return {
    provider: {
      id: "zodezidez",
      models: ({ models }) => Object.fromEntries(Object.entries(models).map(([id, model]) => [id, complete(model)])),
    },
    auth: {
      provider: "zodezidez",
      loader: async (getAuth) => {
        const credential = await getAuth()
        // Comes before the address check, so other credentials load even where no gateway is set.
        if (credential?.type !== "api") return {}
        const baseURL = gatewayUrl()
        if (!baseURL) throw new Error("ZODEZIDEZ_GATEWAY_URL is not set, so the stored key has no gateway to go to")
        return { baseURL, apiKey: credential.key }
      },
      methods: [
        {
          type: "api",
          label: "Velto API Key",
          prompts: [
            {
              type: "text",
              key: "key",
              message: "Velto API key",
              ...(prefix && { placeholder: `${prefix}...` }),
            },
          ],
          authorize: (answers) => {
            const key = answers?.key?.trim()
            return key ? { type: "success", key } : { type: "failed" }
          },
        },
      ],
    },
  }
}
