// The route to any other endpoint that speaks Chat Completions. The caller supplies the provider and the base URL.
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import { Route } from "../route/route.ts"
import { PATH, protocol } from "./openai-chat.ts"

export const route = Route.make({
  id: "openai-compatible-chat",
  protocol,
  endpoint: Endpoint.path(PATH),
  framing: Framing.sse,
})
