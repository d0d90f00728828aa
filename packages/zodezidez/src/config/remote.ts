// Fetches configuration from other machines. Addresses and headers may carry tokens, so messages and the log show an
// address without its query.

import { withTransientReadRetry } from "@zodezidez/core/util/effect-http-client"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { isPlainObject, mergeDeep } from "@zodezidez/core/util/merge"
import { WellKnown } from "@zodezidez/core/v1/config/config"
import { RemoteAuthError } from "@zodezidez/core/v1/config/error"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import * as Variable from "./variable.ts"

type Headers = Readonly<Record<string, string>>

/** A source that takes requests and never answers must not hold up a project for ever. */
const patience = "30 seconds"

const shown = (address: string) => address.split("?", 1)[0]!

/** Reads a JSON document. An HTML page in its place asks the user to sign in to `origin` again. */
export const fetchRemoteJson = Effect.fnUntraced(function* <S extends Schema.ConstraintDecoder<unknown>>(
  address: string,
  headers: Headers | undefined,
  schema: S,
  origin: string,
) {
  const failed = (step: string) =>
    Effect.mapError((error: unknown) => {
      const reason = errorMessage(error).replaceAll(address, () => shown(address))
      return new Error(`failed to ${step} remote config from ${shown(address)}: ${reason}`)
    })
  yield* Effect.logDebug("fetching remote config", { url: shown(address) })
  const client = HttpClient.filterStatusOk(withTransientReadRetry(yield* HttpClient.HttpClient))
  const sent = client.get(address, { headers: { accept: "application/json", ...headers } })
  const response = yield* failed("fetch")(Effect.timeout(sent, patience))
  const body = yield* failed("read")(Effect.timeout(response.text, patience))
  if (/html/i.test(response.headers["content-type"] ?? "") || /^\s*<(?:!doctype|html)/i.test(body)) {
    return yield* Effect.fail(new RemoteAuthError({ url: origin, remote: shown(address) }))
  }
  return yield* failed("decode")(Schema.decodeUnknownEffect(Schema.fromJsonString(schema))(body))
})

/** Where the whole configuration lies, when a well-known document names another address for it. */
export const substituteWellKnownRemoteConfig = async (input: {
  readonly value: unknown
  readonly dir: string
  readonly source: string
  readonly env?: Variable.Variables | undefined
}) => {
  const { value, ...place } = input
  if (!isPlainObject(value) || typeof value.url !== "string") return undefined
  const substitute = (text: string) => Variable.substitute({ type: "virtual", text, ...place })
  const headers = isPlainObject(value.headers) ? Object.entries(value.headers) : undefined
  const texts = headers?.filter((header): header is [string, string] => typeof header[1] === "string")
  return {
    url: await substitute(value.url),
    headers:
      texts &&
      Object.fromEntries(await Promise.all(texts.map(async ([name, text]) => [name, await substitute(text)] as const))),
  }
}

/** The configuration that an origin publishes, as one plain record. */
export const fetchWellKnown = Effect.fnUntraced(function* (origin: string, env: Variable.Variables) {
  const source = wellKnownAddress(origin)
  const published = yield* fetchRemoteJson(source, undefined, WellKnown, origin)
  const other = yield* Effect.promise(() =>
    substituteWellKnownRemoteConfig({ value: published.remote_config, dir: origin, source, env }),
  )
  const fetched = other && (yield* fetchRemoteJson(other.url, other.headers, Schema.Unknown, origin))
  if (other && !isPlainObject(fetched)) {
    const message = `failed to decode remote config from ${shown(other.url)}: expected object`
    return yield* Effect.fail(new Error(message))
  }
  const remote = isPlainObject(fetched) && isPlainObject(fetched.config) ? fetched.config : fetched
  return mergeDeep(isPlainObject(published.config) ? published.config : {}, remote ?? {}) as Record<string, unknown>
})

export const wellKnownAddress = (origin: string) => `${origin}/.well-known/zodezidez`
