// The sign-in to our own console by device code, as a method of the integration "zodezidez".
import type { OAuth } from "@zodezidez/schema/credential"
import { Option, Schema, Struct } from "effect"
import * as Protocol from "../../account/protocol.ts"
import * as Integration from "../../integration.ts"
import * as DevicePolling from "../../oauth/device-polling.ts"
import { ownConsole } from "../../oauth/settings.ts"
import { tokensOf } from "../../oauth/tokens.ts"
import { abortable, refreshDeadline } from "./member.ts"

export const integrationID = Integration.ID.make("zodezidez")
const methodID = Integration.MethodID.make("device")

/** What the pause grows by when the console asks for it. */
const SLOW_DOWN_MS = 5000

/**
 * Picks only the fields used here, so a change to the others can't break the sign-in. The interval
 * may be left out.
 */
const Device = Schema.Struct({
  ...Struct.pick(Protocol.DeviceAuth.fields, ["device_code", "user_code", "verification_uri_complete"]),
  interval: Schema.optional(Schema.Number),
})
const Token = Schema.Struct({ ...Protocol.TokenRefresh.fields, expires_in: Schema.Number })
const TokenPending = Schema.Struct({ error: Schema.String })
/**
 * The poll tells the two apart by whether `access_token` is present.
 */
const DeviceToken = Schema.Union([Token, TokenPending])

const decode = async <A>(schema: Schema.Codec<A, unknown>, response: Response) => {
  // The complaints of the parser and of the schema would quote the tokens.
  const answer = Schema.decodeUnknownOption(Schema.fromJsonString(schema))(await response.text())
  // Covers text that is not JSON as well as JSON of another shape. The message carries the status
  // and nothing of the body.
  if (Option.isNone(answer)) throw new Error(`Unexpected answer from the console: ${response.status}`)
  return answer.value
}

/**
 * For requests where a status outside 2xx ends the matter. The unread body is cancelled so that
 * its connection is not held up.
 */
const accepted = async (request: Promise<Response>) => {
  const response = await request
  if (response.ok) return response
  await response.body?.cancel()
  throw new Error(`Request failed: ${response.status}`)
}

/**
 * Does not look at the status. The poll decodes the answer whatever its status, because
 * "authorization_pending" arrives as a body to be read; the other callers wrap this in `accepted`.
 */
const post = (url: string, body: Readonly<Record<string, string>>, signal: AbortSignal) =>
  fetch(url, {
    method: "POST",
    headers: { Accept: "application/json", "Content-Type": "application/json" },
    body: JSON.stringify(body),
    signal,
  })

const get = async <A>(schema: Schema.Codec<A, unknown>, url: string, token: string, signal: AbortSignal) => {
  const headers = { Accept: "application/json", Authorization: `Bearer ${token}` }
  return decode(schema, await accepted(fetch(url, { headers, signal })))
}

/**
 * Both requests run at once with the new access token, and if either fails there is no credential.
 */
const credential = async (server: string, token: typeof Token.Type, signal: AbortSignal): Promise<OAuth> => {
  const [user, orgs] = await Promise.all([
    get(Protocol.User, `${server}/api/user`, token.access_token, signal),
    get(Protocol.Orgs, `${server}/api/orgs`, token.access_token, signal),
  ])
  // Sorting by name and then by id makes the choice independent of the order in which the console
  // lists them. With no organizations, `org` is undefined and both of its fields are left out.
  const [org] = orgs.toSorted((a, b) => a.name.localeCompare(b.name) || a.id.localeCompare(b.id))
  const metadata = { server, accountID: user.id, email: user.email, ...(org && { orgID: org.id, orgName: org.name }) }
  return { type: "oauth", methodID, ...tokensOf(token), metadata }
}

const poll = (server: string, { device_code, interval }: typeof Device.Type, signal: AbortSignal) => {
  // Kept outside the step because the growth lasts: from a pause of 2000 ms, one "slow_down" makes
  // it 7000 for all later questions, and a second one 12,000.
  let pauseMs = DevicePolling.milliseconds(interval) ?? DevicePolling.DEFAULT_INTERVAL_MS
  return DevicePolling.poll<OAuth>({ firstPauseMs: pauseMs, signal }, async (signal) => {
    const response = await post(`${server}/auth/device/token`, Protocol.deviceTokenRequest(device_code), signal)
    const answer = await decode(DeviceToken, response)
    if ("access_token" in answer) return { value: await credential(server, answer, signal) }
    // Only these two errors keep the poll going. Any other one, such as a refusal or an expired
    // code, ends the sign-in.
    if (answer.error === "slow_down") pauseMs += SLOW_DOWN_MS
    else if (answer.error !== "authorization_pending") throw new Error(`Device authorization failed: ${answer.error}`)
    return { pauseMs }
  })
}

export const device: Integration.OAuthImplementation = {
  integrationID,
  method: { id: methodID, type: "oauth", label: "ZodezIdez Console account" },
  authorize: () =>
    abortable(async (signal) => {
      // Read once for the attempt. The callback polls this same console, and its address goes into
      // the metadata of the credential.
      const server = ownConsole()
      const request = post(`${server}/auth/device/code`, { client_id: Protocol.clientId }, signal)
      // The console gives its verification address relative to itself, which is why the server is
      // put in front of it below. The callback takes a signal of its own, since the one here
      // belongs to a step that has ended by then.
      const started = await decode(Device, await accepted(request))
      return {
        mode: "auto",
        url: server + started.verification_uri_complete,
        instructions: `Enter code: ${started.user_code}`,
        callback: abortable((signal) => poll(server, started, signal)),
      } as const
    }),
  refresh: (value) =>
    abortable(async () => {
      // A refresh token goes back to the console that issued it, even if the setting has changed
      // since. The setting serves only credentials that name no server.
      const server = typeof value.metadata?.server === "string" ? value.metadata.server : ownConsole()
      const request = post(
        `${server}/auth/device/token`,
        Protocol.tokenRefreshRequest(value.refresh),
        refreshDeadline(),
      )
      // Starting from the old value keeps the method and the metadata, so user and organization
      // are not asked for again.
      return { ...value, ...tokensOf(await decode(Token, await accepted(request)), value.refresh) }
    }),
  // A credential without an organization gets no label from here.
  label: ({ metadata }) => (typeof metadata?.orgName === "string" ? metadata.orgName : undefined),
}
