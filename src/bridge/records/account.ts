// What the page learns of the account: sign-in state, profile, models, daily usage and inbox messages.

export interface AccountProfile {
  name: string
  email: string
  /** An absolute https address, or empty. */
  image: string
  tokensBalance: number
  /** The end of an unlimited plan as the service writes it, or empty. */
  unlimitedUntil: string
  /** The account is the user's own model server: it has no balance and cannot be topped up. */
  personal?: true
  /** The user's own model server was given no speech model. */
  dictation?: false
}

export interface AuthStatus {
  authenticated: boolean
  /** Absent when signed out, and when the service could not be asked just now. */
  profile?: AccountProfile
  error?: string
}

export type AuthEvent = { type: "auth:changed"; authenticated: boolean } | { type: "auth:error"; message: string }

export interface AccountModel {
  id: string
  providerID: string
  name: string
  badge?: string
  multiplier?: number
  contextWindow?: number
  maxTokens?: number
  supportsReasoningEffort?: string[]
  /** The default among `supportsReasoningEffort`. */
  reasoningEffort?: string
}

/** Dates are written YYYY-MM-DD; both ends are included. */
export interface UsageDailyRequest {
  from: string
  to: string
  timezone: string
}

export interface UsageTokens {
  input: number
  output: number
  reasoning: number
  cacheRead: number
  cacheWrite: number
  total: number
}

export interface UsageTotals {
  requests: number
  tokens: UsageTokens
  cost: number | null
}

export interface UsageDay extends UsageTotals {
  date: string
}

export interface UsageReport extends UsageDailyRequest {
  currency: string | null
  /** Days may be missing and come in any order. */
  days: UsageDay[]
  totals: UsageTotals
  generatedAt: string
  /** The service could not be asked: this is the last report for the same range. */
  cached?: true
}

export interface InboxMessage {
  id: string
  text: string
  button?: string
  url?: string
}

export interface InboxState {
  /** Grows with every change, so that the page can drop a state older than its own. */
  revision: number
  message?: InboxMessage
}

export interface InboxActionRequest {
  id: string
  action: "close" | "click"
}

export type InboxActionResult =
  { status: "processed" } | { status: "not-found" } | { status: "failed"; message: string; timeout: boolean }
