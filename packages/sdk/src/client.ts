// Makes a typed client out of declared routes: one method for each, grouped as the caller groups them. Paths, parameters,
// bodies and answers are those of the declarations.
import type { Schema } from "effect"
import { isHttpApiEndpoint } from "effect/http-api/HttpApiEndpoint"
import * as HttpClient from "./http-client.ts"
import type { Target } from "./request.ts"

export type { Options } from "./http-client.ts"

interface Endpoint extends Target {
  readonly "~Query": Schema.Top
  readonly "~Payload": Schema.Top
  readonly "~Success": Schema.Top
}

const events = Symbol("events")

/** A route whose answer is a stream of server-sent events. */
interface EventRoute<Event> {
  readonly [events]: Target
  readonly "~event"?: Event
}

export const streamOf = <Event>(target: Target): EventRoute<Event> => ({ [events]: target })

export interface Routes {
  readonly [name: string]: Endpoint | EventRoute<unknown> | Routes
}

type Key<Name, IsFirst> = IsFirst extends true ? (Name extends `${string}ID` ? "id" : Name) : Name
type Parameters<Path, IsFirst = true> = Path extends `${string}:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Next}`
    ? Key<Name, IsFirst> | Parameters<Next, false>
    : Key<Rest, IsFirst>
  : never

/** What travels, before it is written as JSON or into a URL. */
type Encoded<S> = S extends Schema.toCodecJson<infer Inner> | Schema.toCodecStringTree<infer Inner>
  ? Inner["Encoded"]
  : S extends Schema.Top
    ? S["Encoded"]
    : never

/** Leaves out what the route does not take, and makes optional what may be left out. */
type Field<Name extends string, Value> = [Value] extends [never]
  ? unknown
  : Record<never, never> extends Value
    ? { readonly [_ in Name]?: Value }
    : { readonly [_ in Name]: Value }

type Common = Omit<HttpClient.CallOptions, "path" | "query" | "body" | "throwOnError"> & {
  /** Sends this one call another way. */
  readonly client?: HttpClient.HttpClient
}
type Call<E extends Endpoint> = Common &
  Field<"path", { readonly [_ in Parameters<E["path"]> & string]: string }> &
  Field<"query", Encoded<E["~Query"]>> &
  Field<"body", Encoded<E["~Payload"]>>

type Optional<C> = Record<never, never> extends C ? [call?: C] : [call: C]
type Method<E extends Endpoint> = <Throws extends boolean = false>(
  ...call: Optional<Call<E> & { readonly throwOnError?: Throws }>
) => Promise<HttpClient.Success<Encoded<E["~Success"]>> | (Throws extends true ? never : HttpClient.Failure)>
type Follow<Event> = (call?: Common) => Promise<{ readonly stream: AsyncGenerator<Event, void> }>

export type Client<R> = {
  readonly [Name in keyof R]: R[Name] extends EventRoute<infer Event>
    ? Follow<Event>
    : R[Name] extends Endpoint
      ? Method<R[Name]>
      : Client<R[Name]>
}

const isEventRoute = (route: object): route is EventRoute<unknown> => events in route

/** Without a client the calls go to the port on which a server usually listens. */
export const connect = <const R extends Routes>(
  routes: R,
  own: HttpClient.HttpClient = HttpClient.make({ baseUrl: "http://localhost:4096" }),
): Client<R> => {
  type AnyCall = HttpClient.CallOptions & Common
  const method = (route: Routes[string]) => {
    if (isEventRoute(route)) {
      return async ({ client = own, ...call }: AnyCall = {}) => ({ stream: client.follow(route[events], call) })
    }
    if (isHttpApiEndpoint(route)) {
      return ({ client = own, ...call }: AnyCall = {}) => client.send(route, call)
    }
    return connect(route as Routes, own)
  }
  return Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, method(route)])) as Client<R>
}
