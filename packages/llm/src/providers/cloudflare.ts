// The routes to Cloudflare's two services. The caller sets the base URL and the credential.
import { route } from "../protocols/openai-compatible-chat.ts"
import { ProviderID } from "../schema/ids.ts"

export const aiGatewayID = ProviderID.make("cloudflare-ai-gateway")
export const workersAIID = ProviderID.make("cloudflare-workers-ai")

export const routes = [aiGatewayID, workersAIID].map((id) => route.with({ id, provider: id }))
