// The protocol of Google's Gemini API and its route.
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import { fromRequest, GeminiBody } from "./gemini/request.ts"
import { stream } from "./gemini/stream.ts"

/**
 * Covers the body and the answer only; the address and the framing are added by the route.
 */
export const protocol = Protocol.make({ id: "gemini", body: { schema: GeminiBody, from: fromRequest }, stream })

/**
 * `alt=sse` belongs with `Framing.sse`: without it the API answers with a JSON array, which that
 * framing cannot read. The model's name comes from the request, since the body has no field for
 * it.
 */
export const route = Route.make({
  id: "gemini",
  provider: "google",
  protocol,
  endpoint: Endpoint.path(({ request }) => `/models/${request.model.id}:streamGenerateContent?alt=sse`, {
    baseURL: "https://generativelanguage.googleapis.com/v1beta",
  }),
  framing: Framing.sse,
})
