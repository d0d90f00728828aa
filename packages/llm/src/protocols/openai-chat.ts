// The Chat Completions protocol, and the route to OpenAI's own endpoint for it.
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import { fromRequest, OpenAIChatBody } from "./openai-chat/request.ts"
import { ID, stream } from "./openai-chat/stream.ts"
import { DEFAULT_BASE_URL } from "./utils/openai-options.ts"

export const PATH = "/chat/completions"

/**
 * Holds body and stream alone; address and framing belong to the route.
 */
export const protocol = Protocol.make({ id: ID, body: { schema: OpenAIChatBody, from: fromRequest }, stream })

/**
 * The lowered body goes to PATH under the default base URL, and the answer is split into
 * server-sent events before the protocol's stream decodes them.
 */
export const route = Route.make({
  id: ID,
  provider: "openai",
  protocol,
  endpoint: Endpoint.path(PATH, { baseURL: DEFAULT_BASE_URL }),
  framing: Framing.sse,
})
