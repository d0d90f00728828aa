// The messages that are exchanged with the account service.
import { Duration, Schema, SchemaGetter } from "effect"
import { AccessToken, AccountID, DeviceCode, Org, RefreshToken, UserCode } from "./schema.ts"

/**
 * Whole seconds on the wire, a `Duration` in the program: 900 decodes to 15 minutes. A fraction
 * such as 1.5 is refused by the integer schema before it is converted.
 */
const Seconds = Schema.Int.pipe(
  Schema.decodeTo(Schema.Duration, {
    decode: SchemaGetter.transform(Duration.seconds),
    encode: SchemaGetter.transform(Duration.toSeconds),
  }),
)

export const clientId = "zodezidez-cli"

const deviceCodeGrant = "urn:ietf:params:oauth:grant-type:device_code"

/**
 * Asks for tokens with the device code of a `DeviceAuth` answer; `DeviceToken` describes the
 * reply.
 */
export const deviceTokenRequest = (code: DeviceCode) => ({
  grant_type: deviceCodeGrant,
  device_code: code,
  client_id: clientId,
})

export const tokenRefreshRequest = (token: string) => ({
  grant_type: "refresh_token",
  refresh_token: token,
  client_id: clientId,
})

export const DeviceAuth = Schema.Struct({
  device_code: DeviceCode,
  user_code: UserCode,
  /** A path on the account service. */
  verification_uri_complete: Schema.String,
  expires_in: Seconds,
  interval: Seconds,
})

export const TokenRefresh = Schema.Struct({
  access_token: AccessToken,
  refresh_token: RefreshToken,
  expires_in: Seconds,
})

/**
 * Takes over the fields of a refresh, so both answers carry the same tokens and expiry. The
 * literal is compared exactly: "bearer" would not decode.
 */
export const DeviceTokenSuccess = Schema.Struct({ ...TokenRefresh.fields, token_type: Schema.Literal("Bearer") })
export const DeviceTokenError = Schema.Struct({ error: Schema.String, error_description: Schema.String })
/**
 * The members share no field, so the keys that are present decide which one matches. A body that
 * satisfies neither fails to decode.
 */
export const DeviceToken = Schema.Union([DeviceTokenSuccess, DeviceTokenError])

export const User = Schema.Struct({ id: AccountID, email: Schema.String })
export const Orgs = Schema.Array(Org)
export const RemoteConfig = Schema.Struct({ config: Schema.Record(Schema.String, Schema.Json) })
