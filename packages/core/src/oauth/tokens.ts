// What the sign-ins of all providers have in common: the secrets that an attempt makes up, and how tokens are read.
import { createHash, randomBytes } from "node:crypto"
import { InstallationVersion } from "../installation/version.ts"
import { milliseconds } from "./device-polling.ts"

export const USER_AGENT = `zodezidez/${InstallationVersion}`

const UNRESERVED = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~"

export const randomText = (length: number) =>
  Array.from(randomBytes(length), (byte) => UNRESERVED[byte % UNRESERVED.length]).join("")

export const randomState = () => randomBytes(32).toString("base64url")

/** Proves that who exchanges a code is who asked for it. The method is "S256". */
export interface PKCE {
  readonly verifier: string
  readonly challenge: string
}

export const generatePKCE = (length = 43): PKCE => {
  const verifier = randomText(length)
  return { verifier, challenge: createHash("sha256").update(verifier).digest("base64url") }
}

export interface TokenAnswer {
  readonly access_token: string
  readonly refresh_token?: string | undefined
  readonly id_token?: string | undefined
  readonly expires_in?: number | undefined
}

/** The tokens as they are stored. An answer without a refresh token leaves the previous one in force. */
export const tokensOf = (answer: TokenAnswer, previousRefresh = "", usualSeconds = 3600) => {
  if (!answer.access_token) throw new Error("The token response did not include access_token")
  return {
    refresh: answer.refresh_token || previousRefresh,
    access: answer.access_token,
    expires: Date.now() + Math.round(milliseconds(answer.expires_in) ?? usualSeconds * 1000),
  }
}

/** What a JSON web token says of itself. Its signature is not checked. */
export const parseJwtClaims = (token: string | undefined): Readonly<Record<string, any>> | undefined => {
  const parts = token?.split(".")
  if (parts?.length !== 3) return undefined
  try {
    return JSON.parse(Buffer.from(parts[1]!, "base64url").toString()) ?? undefined
  } catch {
    return undefined
  }
}

/** The error for a refused request: what failed, the status, and what the issuer said. */
export const refusal = async (what: string, response: Response) => {
  const said = await response.text().catch(() => "")
  return new Error(`${what} (${response.status})${said && `: ${said}`}`)
}
