// The request function that every SDK object sends through: it tells who is asking, keeps the provider's time limits and
// notices an error that came as a success.
import { type Limits, withLimits } from "@zodezidez/core/provider/sdk/limits"
import { applyVeltoClientHeaders } from "./client-identity.ts"
import { failingOnError } from "./error-answer.ts"

export { HeaderTimeoutError } from "@zodezidez/core/provider/sdk/limits"

type Fetch = typeof globalThis.fetch

export const makeRequest = (limits: Limits, send?: Fetch): Fetch => {
  const limited = withLimits(limits, send)
  return async (target, init) => {
    const headers = new Headers(init?.headers ?? (target instanceof Request ? target.headers : undefined))
    applyVeltoClientHeaders(headers)
    const response = await limited(target, { ...init, headers })
    return failingOnError(response, target instanceof Request ? target.url : String(target))
  }
}
