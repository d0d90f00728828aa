// The routes to GitHub Copilot. The caller sets the base URL and the credential.
import * as OpenAIChat from "../protocols/openai-chat.ts"
import * as OpenAIResponses from "../protocols/openai-responses.ts"
import { ProviderID } from "../schema/ids.ts"

export const id = ProviderID.make("github-copilot")

export const routes = [OpenAIChat.route, OpenAIResponses.route].map((route) => route.with({ provider: id }))
