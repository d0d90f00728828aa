// How routes are declared. An endpoint is one row; the router, the decoder of requests, the encoder of answers and the
// API document are all made from it. Its group is wrapped by one of the functions below, which put the gates before it.
import { Schema } from "effect"
import * as HttpApi from "effect/http-api/HttpApi"
import type * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import type * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import {
  ExperimentalHttpApiAuthorization,
  ExperimentalHttpApiPtyConnectAuthorization,
} from "./middleware/authorization.ts"
import { InstanceContextMiddleware } from "./middleware/instance-context.ts"
import { SchemaErrorMiddleware } from "./middleware/schema-error.ts"
import { WorkspaceRoutingMiddleware } from "./middleware/workspace-routing.ts"

type Endpoint = HttpApiEndpoint.Constraint
type Group<Id extends string, E extends Endpoint> = HttpApiGroup.HttpApiGroup<Id, E>

export { describe } from "@zodezidez/protocol/declaration"

// A request meets the middleware that is added last first.

/** Routes of the server as a whole. */
export const rootApi = <Id extends string, E extends Endpoint>(group: Group<Id, E>) =>
  HttpApi.make("zodezidez-root").add(
    group.middleware(SchemaErrorMiddleware).middleware(ExperimentalHttpApiAuthorization),
  )

/** Routes that work inside the instance of the request's directory. Their query has the fields of `routing`. */
export const instanceApi = <Id extends string, E extends Endpoint>(group: Group<Id, E>) =>
  HttpApi.make("zodezidez-instance").add(
    group
      .middleware(SchemaErrorMiddleware)
      .middleware(InstanceContextMiddleware)
      .middleware(WorkspaceRoutingMiddleware)
      .middleware(ExperimentalHttpApiAuthorization),
  )

/** The socket of a terminal, which a ticket in its URL opens too. */
export const terminalSocketApi = <Id extends string, E extends Endpoint>(group: Group<Id, E>) =>
  HttpApi.make("zodezidez-instance").add(
    group
      .middleware(InstanceContextMiddleware)
      .middleware(WorkspaceRoutingMiddleware)
      .middleware(ExperimentalHttpApiPtyConnectAuthorization),
  )

/** The query fields by which a request names its directory; `WorkspaceRoutingMiddleware` reads them. */
export const routing = { directory: Schema.optionalKey(Schema.String), workspace: Schema.optionalKey(Schema.String) }
export const WorkspaceRoutingQuery = Schema.Struct(routing)
