// Signs each request to Bedrock with AWS Signature Version 4.
import { AwsV4Signer } from "aws4fetch"
import { Effect } from "effect"
import { Headers } from "effect/http"
import * as RouteAuth from "../../route/auth.ts"
import { errorText, invalidRequest } from "../shared.ts"

export interface Credentials {
  readonly region: string
  readonly accessKeyId: string
  readonly secretAccessKey: string
  readonly sessionToken?: string
}

/**
 * Tells the caller of both ways out, since a bearer auth on the route replaces this signer
 * altogether.
 */
const NO_CREDENTIALS = "Bedrock Converse requires either route bearer auth or AWS credentials configured on the route"

export const sigV4 = (credentials?: Credentials) =>
  RouteAuth.custom(({ url, body, headers: given }) => {
    // Checked for each request and not when the route is built, so a route can exist before it has
    // credentials.
    if (!credentials) return Effect.fail(invalidRequest(NO_CREDENTIALS))
    // Set before signing, and the signer's headers are then laid over this same set, so what is
    // sent agrees with what was signed.
    const headers = Headers.set(given, "content-type", "application/json")
    const request = { url, method: "POST", headers: Object.entries(headers), body }
    return Effect.tryPromise({
      // Without `allHeaders` the signer leaves "content-type" unsigned.
      try: () => new AwsV4Signer({ ...credentials, ...request, service: "bedrock", allHeaders: true }).sign(),
      catch: (error) => invalidRequest(`Bedrock Converse SigV4 signing failed: ${errorText(error)}`),
    }).pipe(Effect.map((signed) => Headers.setAll(headers, signed.headers)))
  })

/**
 * The default of the route, which fails each request with `NO_CREDENTIALS` until it is replaced.
 */
export const auth = sigV4()
