// The streaming Converse protocol of Amazon Bedrock and its route, which needs a regional endpoint and credentials.
import * as Endpoint from "../route/endpoint.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import { auth } from "./bedrock-converse/auth.ts"
import { BedrockConverseBody } from "./bedrock-converse/body.ts"
import { framing } from "./bedrock-converse/event-stream.ts"
import { fromRequest } from "./bedrock-converse/request.ts"
import { ID, stream } from "./bedrock-converse/stream.ts"

export { type Credentials, sigV4 as sigV4Auth } from "./bedrock-converse/auth.ts"

/**
 * Knows only the body and the records of an answer; the address, the signing and the cutting into
 * frames belong to the route.
 */
export const protocol = Protocol.make({ id: ID, body: { schema: BedrockConverseBody, from: fromRequest }, stream })

/**
 * The model ID is encoded so that it stays one path segment: "vendor.model-v1:0" is sent as
 * "vendor.model-v1%3A0". The default auth has no credentials, so it has to be replaced before a
 * request can succeed.
 */
export const route = Route.make({
  id: ID,
  provider: "bedrock",
  protocol,
  endpoint: Endpoint.path<BedrockConverseBody>(
    ({ body }) => `/model/${encodeURIComponent(body.modelId)}/converse-stream`,
  ),
  auth,
  framing: framing(ID),
})
