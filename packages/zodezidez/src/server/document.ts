// The OpenAPI document. Its schemas take a while to build, so this module is loaded when somebody first asks for it.

import { makeApi } from "@zodezidez/protocol/api"
import { EventSchema, GlobalEvent } from "@zodezidez/schema/event-frame"
import { Latest } from "@zodezidez/schema/event-manifest"
import { Source } from "@zodezidez/schema/skill"
import { Rejected, Replied } from "@zodezidez/schema/v1/question"
import { LocationMiddleware } from "@zodezidez/server/middleware/location"
import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import { InstanceHttpApi, RootHttpApi } from "./api.ts"

/** What the streams carry, which no route declares. */
const frames = [EventSchema, GlobalEvent, Replied, Rejected]

const ZodezIdezHttpApi = HttpApi.make("zodezidez")
  .addHttpApi(RootHttpApi)
  .addHttpApi(InstanceHttpApi)
  .addHttpApi(makeApi({ definitions: [...Latest.values()], locationMiddleware: LocationMiddleware }))
  .annotateMerge(OpenApi.annotations({ title: "zodezidez", version: "1.0.0", description: "zodezidez api" }))
  .annotate(HttpApi.AdditionalSchemas, [...frames, Source])

export const openapi = () => OpenApi.fromApi(ZodezIdezHttpApi)
