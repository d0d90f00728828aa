// The steps that the sign-ins of the built-in plugins share.
import * as Browser from "@zodezidez/core/oauth/browser"
import type { OAuthResult } from "@zodezidez-ai/plugin"
import { Effect } from "effect"
import type { Host } from "./host.ts"

/** The client learns only that the sign-in has failed; the log says why. */
export const orFailed = (host: Host, provider: string, finish: () => Promise<OAuthResult>) => () =>
  finish().catch((error): OAuthResult => {
    host.warn(`sign-in to ${provider} failed`, error)
    return { type: "failed" }
  })

/** Without a browser on this machine, the user takes the address that the client shows. */
export const openBrowser = (url: string) => void Effect.runFork(Effect.ignore(Browser.make.open(url)))

export const INVALID_STATE = "Invalid state - potential CSRF attack"
export const MISSING_CODE = "Missing authorization code"
export const CALLBACK_TIMEOUT = "OAuth callback timeout - authorization took too long"
