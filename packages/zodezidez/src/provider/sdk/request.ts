// The request function that every SDK object sends through: it tells who is asking, keeps the provider's time limits and
// mends answers that the SDK packages would misread.
import { type Limits, withLimits } from "@zodezidez/core/provider/sdk/limits"
import { applyVeltoClientHeaders } from "./client-identity.ts"
import { mendedAnswer } from "./mended-answer.ts"

export { HeaderTimeoutError } from "@zodezidez/core/provider/sdk/limits"

type Fetch = typeof globalThis.fetch

export const makeRequest = (limits: Limits, send?: Fetch): Fetch => {
  const limited = withLimits(limits, send)
  return async (target, init) => {
    const headers = new Headers(init?.headers ?? (target instanceof Request ? target.headers : undefined))
    applyVeltoClientHeaders(headers)
    const response = await limited(target, { ...init, headers })
    const url = target instanceof Request ? target.url : String(target)
    const isStream = typeof init?.body === "string" && init.body.includes('"stream":true')
    return mendedAnswer(response, { url, isStream })
  }
}
