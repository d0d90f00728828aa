// The OpenAI Responses protocol and its two routes, which differ only in their transport: HTTP and WebSocket.
import { Effect, Schema, Struct } from "effect"
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import * as WebSocketTransport from "../route/transport/websocket.ts"
import { isRecord } from "../utils/record.ts"
import { fromRequest, OpenAIResponsesBody } from "./openai-responses/request.ts"
import { ID, stream } from "./openai-responses/stream.ts"
import { encodeJson, invalidRequest, validateWith } from "./shared.ts"
import { DEFAULT_BASE_URL } from "./utils/openai-options.ts"

export const protocol = Protocol.make({ id: ID, body: { schema: OpenAIResponsesBody, from: fromRequest }, stream })

const common = {
  provider: "openai",
  protocol,
  endpoint: Endpoint.path("/responses", { baseURL: DEFAULT_BASE_URL }),
  defaults: { providerOptions: { openai: { store: false } } },
}

export const route = Route.make({ ...common, id: ID, framing: Framing.sse })

const checkMessage = validateWith(
  Schema.Struct({ type: Schema.Literal("response.create"), ...Struct.omit(OpenAIResponsesBody.fields, ["stream"]) }),
)

const toMessage = (body: unknown) => {
  if (!isRecord(body)) return Effect.fail(invalidRequest("OpenAI Responses WebSocket body must be a JSON object"))
  const { stream: _, type: __, ...fields } = body
  const message = { type: "response.create", ...fields }
  // The message itself goes on, not what the check made of it: that would lack the fields of the caller's overlay.
  return Effect.as(checkMessage(message), message)
}

export const webSocketRoute = Route.make({
  ...common,
  id: "openai-responses-websocket",
  transport: WebSocketTransport.json({ toMessage, encodeMessage: encodeJson }),
})
