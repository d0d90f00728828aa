// The request function that every SDK object sends through: it tells who is asking and keeps the provider's time limits.
import { type Limits, withLimits } from "@zodezidez/core/provider/sdk/limits"
import { applyVeltoClientHeaders } from "./client-identity.ts"

export { HeaderTimeoutError } from "@zodezidez/core/provider/sdk/limits"

type Fetch = typeof globalThis.fetch

export const makeRequest = (limits: Limits, send?: Fetch): Fetch => {
  const limited = withLimits(limits, send)
  return async (target, init) => {
    const headers = new Headers(init?.headers ?? (target instanceof Request ? target.headers : undefined))
    applyVeltoClientHeaders(headers)
    return limited(target, { ...init, headers })
  }
}
