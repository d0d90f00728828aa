// What the rows of every group are written with.
import { type Context, Schema } from "effect"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import * as OpenApi from "effect/http-api/OpenApi"

/** For the document. */
export const describe = (identifier: string, summary: string, description?: string) =>
  OpenApi.annotations({ identifier, summary, description })

export const titled = (title: string, description: string) => OpenApi.annotations({ title, description })

/** Only says that `location[directory]` and `location[workspace]` exist: the location middleware reads them itself. */
export const LocationQuery = Schema.Struct({
  location: Schema.optionalKey(
    Schema.Struct({ directory: Schema.optionalKey(Schema.String), workspace: Schema.optionalKey(Schema.String) }),
  ),
}).annotate({ identifier: "LocationQuery" })

export const locationQueryOpenApi = OpenApi.annotations({
  transform: (operation) => ({
    ...operation,
    parameters: operation.parameters?.map((parameter: { readonly name: string; readonly in: string }) =>
      parameter.in === "query" && parameter.name === "location"
        ? { ...parameter, style: "deepObject", explode: true }
        : parameter,
    ),
  }),
})

/** An answer that belongs to no location. */
export const data = <S extends Schema.Top>(data: S) => Schema.Struct({ data })

/** The middleware that gives a route the services of a location. */
export type Gate<I extends HttpApiMiddleware.AnyId, S> = Context.Key<I, S>
