// Sends requests to the account service and reads its answers. Tokens appear in no error: failures name the request,
// never what was sent or answered.

import { Duration, Effect, type Schema } from "effect"
import { HttpClient, type HttpClientError, HttpClientRequest, HttpClientResponse } from "effect/http"
import { type AccessToken, AccountServiceError, AccountTransportError } from "./schema.ts"

/** A service that takes requests and never answers must not hold up whoever needs a token, or an organisation's settings. */
const patience = Duration.seconds(30)

const requestFailure = ({ reason }: HttpClientError.HttpClientError) => {
  const { method, url } = reason.request
  if (reason._tag !== "TransportError") {
    const outcome = "response" in reason ? ` answered ${reason.response.status}` : " could not be sent"
    return new AccountServiceError({ message: "HTTP request failed", cause: new Error(`${method} ${url}${outcome}`) })
  }
  // What the operating system said: no such host, connection refused, a bad certificate.
  const system = reason.cause instanceof Error && reason.cause.cause instanceof Error ? reason.cause.cause : undefined
  const description = reason.description ?? system?.message
  return new AccountTransportError({ method, url, ...(description && { description }) })
}

export const decode =
  <S extends Schema.Codec<unknown, unknown>>(schema: S) =>
  (response: HttpClientResponse.HttpClientResponse): Effect.Effect<S["Type"], AccountServiceError> =>
    Effect.mapError(HttpClientResponse.schemaBodyJson(schema)(response), () => {
      const { method, url } = response.request
      const cause = new Error(`${method} ${url} answered ${response.status} with an unexpected body`)
      return new AccountServiceError({ message: "Failed to decode response", cause })
    })

export const post = (url: string, body: unknown) =>
  HttpClientRequest.post(url, { acceptJson: true }).pipe(HttpClientRequest.bodyJsonUnsafe(body))
export const get = (url: string, token: AccessToken) =>
  HttpClientRequest.get(url, { acceptJson: true }).pipe(HttpClientRequest.bearerToken(token))

export const send = (request: HttpClientRequest.HttpClientRequest, client: HttpClient.HttpClient) =>
  client.execute(request).pipe(
    Effect.mapError(requestFailure),
    // The body must arrive in time too. The response keeps it, or the failure to read it, for `decode`.
    Effect.tap((response) => Effect.ignore(response.text)),
    Effect.timeoutOrElse({
      duration: patience,
      orElse: () => {
        const { method, url } = request
        return new AccountTransportError({ method, url, description: `No answer in ${Duration.format(patience)}.` })
      },
    }),
  )

export const sendOk = (request: HttpClientRequest.HttpClientRequest, client: HttpClient.HttpClient) =>
  send(request, HttpClient.filterStatusOk(client))
