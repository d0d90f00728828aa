// One JSON POST for each call; the framing cuts the body of the answer into frames.
import { Effect, Stream } from "effect"
import { HttpClientRequest } from "effect/http"
import { errorText, eventError } from "../../protocols/shared.ts"
import { type Framing, sse } from "../framing.ts"
import { jsonRequestParts, routeLabel, type Transport } from "./transport.ts"

interface Settings {
  readonly framing: Framing
}

/**
 * The framing travels with the request, so `frames` needs nothing but what `prepare` gave.
 */
interface Prepared extends Settings {
  readonly request: HttpClientRequest.HttpClientRequest
}

export const httpJson = (settings: Settings): Transport<Prepared, Settings> => ({
  id: "http-json",
  // Gives a new transport; a patch without `framing` keeps the present one.
  with: (patch) => httpJson({ ...settings, ...patch }),
  prepare: (input) =>
    Effect.map(jsonRequestParts(input), ({ url, headers, bodyText }) => ({
      request: HttpClientRequest.post(url, { headers }).pipe(HttpClientRequest.bodyText(bodyText, "application/json")),
      framing: settings.framing,
    })),
  frames: (prepared, request, runtime) => {
    const label = routeLabel(request)
    // Applies only to a body that breaks off while being read. Failures of `execute` are
    // `LLMError`s already and pass unchanged.
    const unreadable = (error: unknown) => eventError(label, `Failed to read ${label} stream`, errorText(error))
    const response = runtime.http.execute(prepared.request)
    // The request is sent when the stream is run, not when `frames` is called.
    return Stream.unwrap(
      Effect.map(response, ({ stream }) => prepared.framing.frame(Stream.mapError(stream, unreadable))),
    )
  },
})

/**
 * Its `with` takes no settings, and the transport it gives has the id "http-json".
 */
export const sseJson = { id: "http-json/sse", with: () => httpJson({ framing: sse }) }
