// Through which of Copilot's APIs a model is called.
import { construct, type SDK } from "./sdk/object.ts"

/** `endpoint` is the API that the model is known to speak; without it the id decides. */
export const selectCopilotModel = (sdk: SDK, id: string, endpoint?: "responses" | "chat" | "messages") => {
  const isRecent = Number(/^gpt-(\d+)/.exec(id)?.[1]) >= 5 && !id.startsWith("gpt-5-mini")
  return construct(sdk, id, ...(endpoint ? [endpoint] : []), ...(isRecent ? ["responses" as const] : []), "chat")
}
