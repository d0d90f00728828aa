// The Anthropic Messages protocol and its route.
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import { AnthropicMessagesBody } from "./anthropic-messages/body.ts"
import { fromRequest } from "./anthropic-messages/request.ts"
import { ID, stream } from "./anthropic-messages/stream.ts"

export const protocol = Protocol.make({ id: ID, body: { schema: AnthropicMessagesBody, from: fromRequest }, stream })

/**
 * The id is shared with the protocol, and the cache policy's list of hinted routes holds the same
 * string: change it in one place alone and requests on this route get no hints.
 */
export const route = Route.make({
  id: ID,
  provider: "anthropic",
  protocol,
  endpoint: Endpoint.path("/messages", { baseURL: "https://api.anthropic.com/v1" }),
  // The API refuses a call without this header.
  headers: () => ({ "anthropic-version": "2023-06-01" }),
  framing: Framing.sse,
})
