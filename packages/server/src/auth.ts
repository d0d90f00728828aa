// The one credential of the server, and how a request shows that it has it: HTTP Basic in the header, or the same text
// in the URL for clients that can't set headers.
import { createHash, timingSafeEqual } from "node:crypto"
import * as ConfigService from "@zodezidez/core/effect/config-service"
import { Config, Option, Redacted, Result } from "effect"
import * as Base64 from "effect/encoding/Base64"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as RequestUrl from "./request-url.ts"

const usualUsername = "zodezidez"

/** Read once for each listener. Without a password, everybody may use the server. */
export class ServerAuthConfig extends ConfigService.Service<ServerAuthConfig>()("@zodezidez/ServerAuthConfig", {
  password: Config.option(Config.String("ZODEZIDEZ_SERVER_PASSWORD")).pipe(Config.map(Option.getOrUndefined)),
  username: Config.String("ZODEZIDEZ_SERVER_USERNAME").pipe(Config.withDefault(usualUsername)),
}) {}
type ServerCredential = typeof ServerAuthConfig.Service

export interface Credential {
  readonly username: string
  readonly password: Redacted.Redacted
}

export const AUTH_TOKEN_QUERY = "auth_token"
export const WWW_AUTHENTICATE = 'Basic realm="Secure Area"'

const none: Credential = { username: "", password: Redacted.make("") }

/** Takes as long for a near miss as for any other text. */
const equal = (first: string, second: string) => {
  const [a, b] = [first, second].map((text) => createHash("sha256").update(text).digest())
  return timingSafeEqual(a!, b!)
}

export const required = ({ password }: ServerCredential) => !!password

export const authorized = (credential: Credential, { username, password }: ServerCredential) =>
  password !== undefined && equal(credential.username, username) && equal(Redacted.value(credential.password), password)

/** Reads what follows "Basic " in the header. Text in another form is no credential. */
export const decodeCredential = (text: string): Credential => {
  const decoded = Result.getOrElse(Base64.decodeString(text), () => "")
  const colon = decoded.indexOf(":")
  if (colon < 0) return none
  return { username: decoded.slice(0, colon), password: Redacted.make(decoded.slice(colon + 1)) }
}

/** A token in the URL counts alone: a wrong one is not made good by the header. */
export const credentialFromRequest = ({ url, headers }: Pick<HttpServerRequest, "url" | "headers">): Credential => {
  const token = RequestUrl.query(url).get(AUTH_TOKEN_QUERY)
  if (token) return decodeCredential(token)
  const [, basic] = /^basic\s+(.+)$/is.exec(headers.authorization ?? "") ?? []
  return basic ? decodeCredential(basic) : none
}

/** The header with which this process calls its own server; nothing when no password is needed. */
export const header = (credential?: { readonly username?: string; readonly password?: string }) => {
  const password = credential?.password ?? process.env.ZODEZIDEZ_SERVER_PASSWORD
  if (!password) return undefined
  const username = credential?.username ?? process.env.ZODEZIDEZ_SERVER_USERNAME ?? usualUsername
  return `Basic ${Base64.encode(`${username}:${password}`)}`
}

export const headers = (credential?: Parameters<typeof header>[0]) => {
  const Authorization = header(credential)
  return Authorization ? { Authorization } : undefined
}
