// A route is all it takes to call one provider with one protocol: where to, with which credentials, over which
// transport, with which defaults. Every model points to its route.
import { Cause, type Effect, Result, Schema, Stream } from "effect"
import * as SchemaJITCompiler from "effect/schema/SchemaJITCompiler"
import { encodeJson, eventError } from "../protocols/shared.ts"
import { LLMError } from "../schema/errors.ts"
import type { LLMEvent } from "../schema/events.ts"
import type { ProtocolID, RouteID } from "../schema/ids.ts"
import { mergeGenerationOptions, mergeHttpOptions, mergeProviderOptions } from "../schema/merge.ts"
import { Model } from "../schema/model.ts"
import {
  type GenerationOptions,
  type HttpOptions,
  type ModelCompatibility,
  type ModelDefaults,
  ModelLimits,
  type ProviderOptions,
} from "../schema/options.ts"
import type { LLMRequest } from "../schema/request.ts"
import * as RouteAuth from "./auth.ts"
import * as Endpoint from "./endpoint.ts"
import type { Framing } from "./framing.ts"
import type { Protocol, ProtocolBody, ProtocolStream } from "./protocol.ts"
import { type Reader, transduce } from "./transduce.ts"
import { httpJson } from "./transport/http.ts"
import { type FixedHeaders, type Runtime, routeLabel, type Transport } from "./transport/transport.ts"

/**
 * A header whose value is undefined counts as not given: `mergeRouteDefaults` drops it, so it
 * can't take away a header set earlier.
 */
export interface RouteDefaults {
  readonly headers?: Readonly<Record<string, string | undefined>> | undefined
  readonly limits?: ModelLimits | undefined
  readonly generation?: GenerationOptions | undefined
  readonly providerOptions?: ProviderOptions | undefined
  readonly http?: HttpOptions | undefined
}

/**
 * A field left out, or given as undefined, keeps the route's current setting. To drop credentials,
 * pass `RouteAuth.none`, since an undefined `auth` changes nothing. The inherited default fields
 * are merged, not swapped.
 */
export interface RoutePatch extends RouteDefaults {
  readonly id?: RouteID | undefined
  readonly provider?: string | undefined
  readonly auth?: RouteAuth.Auth | undefined
  readonly transport?: Transport | undefined
  readonly endpoint?: Endpoint.Patch | undefined
}

export interface ModelInput {
  readonly id: string
  /** Counts only on a route that names none. */
  readonly provider?: string | undefined
  readonly defaults?: ModelDefaults | undefined
  readonly compatibility?: ModelCompatibility | undefined
}

/**
 * The part of a route that a patch can change. Protocol, body schema and fixed headers stay as
 * they were given to `make`.
 */
interface Settings {
  readonly id: RouteID
  readonly provider: string | undefined
  readonly endpoint: Endpoint.Endpoint
  readonly auth: RouteAuth.Auth
  readonly transport: Transport
  readonly defaults: RouteDefaults
}

export interface Route<Body = any> extends Settings {
  readonly protocol: ProtocolID
  readonly body: ProtocolBody<Body>
  /**
   * Gives a new route and leaves this one as it was, so models that already point to it keep their
   * settings.
   */
  readonly with: (patch: RoutePatch) => Route<Body>
  /** Throws without a provider or a base URL. */
  readonly model: (input: ModelInput) => Model
  /**
   * The result is untyped here, because its shape belongs to the transport. Hand it only to
   * `streamPrepared` of a route with the same kind of transport.
   */
  readonly prepareTransport: (body: Body, request: LLMRequest) => Effect.Effect<unknown, LLMError>
  readonly streamPrepared: (
    prepared: unknown,
    request: LLMRequest,
    runtime: Runtime,
  ) => Stream.Stream<LLMEvent, LLMError>
}

/**
 * Either a complete transport, or just a framing, which `make` then puts into the HTTP JSON
 * transport.
 */
type Input<Body, Event, State> = {
  readonly id: RouteID
  readonly provider?: string
  readonly protocol: Protocol<Body, Event, State>
  readonly endpoint: Endpoint.Endpoint<Body>
  readonly auth?: RouteAuth.Auth
  readonly headers?: FixedHeaders
  readonly defaults?: RouteDefaults
} & ({ readonly transport: Transport } | { readonly framing: Framing })

/**
 * Merges two layers, the patch over the base. Limits are replaced as a whole, whereas generation,
 * provider and HTTP options go through their own merge functions. The merged headers also go into
 * the HTTP options as the last layer.
 */
export const mergeRouteDefaults = (base: RouteDefaults, patch: RouteDefaults): RouteDefaults => {
  const entries = [base, patch].flatMap((layer) => Object.entries(layer.headers ?? {}))
  // Undefined values go before the object is built, so they can't overwrite. Base `{a: "1"}` with
  // patch `{a: undefined, b: "2"}` gives `{a: "1", b: "2"}`. Names are compared as written here,
  // so two spellings that differ in case both stay.
  const given = entries.filter((entry): entry is [string, string] => entry[1] !== undefined)
  const headers = given.length > 0 ? Object.fromEntries(given) : undefined
  return {
    ...base,
    ...patch,
    headers,
    limits: patch.limits ? ModelLimits.make(patch.limits) : base.limits,
    generation: mergeGenerationOptions(base.generation, patch.generation),
    providerOptions: mergeProviderOptions(base.providerOptions, patch.providerOptions),
    http: mergeHttpOptions(base.http, patch.http, { headers }),
  }
}

/**
 * Joins a protocol's stream functions into a reader for `transduce`. The state belongs to one
 * reader, so each run of the stream needs a reader of its own.
 */
const eventReader = <Event, State>(
  id: RouteID,
  stream: ProtocolStream<Event, State>,
  request: LLMRequest,
): Reader<unknown, LLMEvent> => {
  const decode = Schema.decodeUnknownResult(stream.event)
  const state = stream.initial(request)
  return {
    read: (frame, events) => {
      const decoded = decode(frame)
      if (Result.isFailure(decoded)) {
        const raw = typeof frame === "string" ? frame : encodeJson(frame)
        // Thrown, not returned, because `read` is plain code. `transduce` catches it, still emits
        // the events gathered before it, and then fails the stream.
        throw eventError(id, `Invalid ${routeLabel(request)} stream event`, raw)
      }
      // The return value isn't used, so a step must change `state` in place and push its events
      // into the array.
      stream.step(state, decoded.success, events)
      // Asked after the step, so the events of the terminal frame itself still go out. A protocol
      // without `terminal` reads until the frames end.
      return stream.terminal?.(decoded.success)
    },
    // Reached after a terminal event or when the frames run out, but not after a failure, so
    // `onHalt` can't add closing events to a broken answer.
    end: () => {
      const events: Array<LLMEvent> = []
      stream.onHalt?.(state, events)
      return events
    },
  }
}

const asLLMError = (cause: Cause.Cause<LLMError>, label: string) => {
  // A cancelled call stays an interruption; turned into an error, it would look like a failure of
  // the provider.
  if (Cause.hasInterruptsOnly(cause)) return Stream.failCause(cause)
  // Squashing picks one error out of the cause. An `LLMError` passes through with its reason
  // intact, and anything else, such as a defect thrown in a step, is wrapped with the printed
  // cause.
  const error = Cause.squash(cause)
  return Stream.fail(
    error instanceof LLMError ? error : eventError(label, `Failed to read ${label} stream`, Cause.pretty(cause)),
  )
}

export const make = <Body, Event, State>(input: Input<Body, Event, State>): Route<Body> => {
  const { protocol, headers } = input
  // These check every delta of an answer and every message of a history. They are compiled when first used.
  for (const { ast } of [protocol.stream.event, protocol.body.schema]) SchemaJITCompiler.enable(ast)

  // Every route comes from here, the first one and those that `with` derives. The functions below
  // close over `settings`, so a derived route must be built anew; copying the object and changing
  // a field would leave them on the old values.
  const build = (settings: Settings): Route<Body> => {
    const { id, endpoint, auth, transport } = settings
    const route: Route<Body> = {
      ...settings,
      protocol: protocol.id,
      body: protocol.body,
      // The names taken out here hide the outer ones, which is why the fallbacks read from
      // `settings`. What remains of the patch is the defaults.
      with: ({ id, provider, auth, transport, endpoint, ...defaults }) =>
        build({
          id: id ?? settings.id,
          provider: provider ?? settings.provider,
          auth: auth ?? settings.auth,
          transport: transport ?? settings.transport,
          endpoint: Endpoint.merge(settings.endpoint, endpoint ?? {}),
          defaults: mergeRouteDefaults(settings.defaults, defaults),
        }),
      model: (fields) => {
        // The route's provider wins over the caller's. An empty string on the route isn't replaced
        // by the caller's either, and fails the check below.
        const provider = settings.provider ?? fields.provider
        if (!provider) throw new Error(`Route.model(${id}) requires a provider`)
        if (!endpoint.baseURL) {
          throw new Error(`Route.model(${id}) requires an endpoint baseURL — configure it on the route first`)
        }
        return Model.make({ ...fields, provider, route })
      },
      prepareTransport: (body, request) => transport.prepare({ body, request, endpoint, auth, headers }),
      // The reader is made inside a function, so running the stream twice doesn't share state. The
      // catch sits outside `transduce` and so covers both the transport's failures and the
      // reader's.
      streamPrepared: (prepared, request, runtime) =>
        transduce(transport.frames(prepared, request, runtime), () =>
          eventReader(input.id, protocol.stream, request),
        ).pipe(Stream.catchCause((cause) => asLLMError(cause, routeLabel(request)))),
    }
    return route
  }

  // The defaults are merged into an empty layer, so that the first route's headers reach its HTTP
  // options just as a patch's do.
  return build({
    id: input.id,
    provider: input.provider,
    endpoint: input.endpoint,
    auth: input.auth ?? RouteAuth.none,
    transport: "transport" in input ? input.transport : httpJson({ framing: input.framing }),
    defaults: mergeRouteDefaults({}, input.defaults ?? {}),
  })
}

/** Models are made by routes; their records can't name the type, since a route in turn takes requests. */
export const of = (model: Model) => model.route as Route

export const Route = { make, of }
