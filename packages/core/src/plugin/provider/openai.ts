// OpenAI's package, and the two ways to sign in with a ChatGPT account.
import { construct } from "../../provider/sdk/object.ts"
import { browser, headless } from "./chatgpt-sign-in.ts"
import { disable, factoryOf, member } from "./member.ts"

const OPENAI = "@ai-sdk/openai"

export const OpenAIPlugin = member({
  id: "openai",
  setup: (host) =>
    host.integration.transform(({ method }) => {
      method.update(browser)
      method.update(headless)
    }),
  catalog: (record, name) => {
    if (name === OPENAI) disable(record, "gpt-5-chat-latest")
  },
  sdk: factoryOf(OPENAI),
  language: ({ sdk, model }) => construct(sdk, model.api.id, "responses"),
})
