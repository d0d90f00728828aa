// The OpenAPI document. Its schemas take a while to build, so this module is loaded when somebody first asks for it.
import { EventSchema, GlobalEvent } from "@zodezidez/schema/event-frame"
import { Rejected, Replied } from "@zodezidez/schema/v1/question"
import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import { InstanceHttpApi, RootHttpApi } from "./api.ts"

/** What the streams carry, which no route declares. */
const frames = [EventSchema, GlobalEvent, Replied, Rejected]

const ZodezIdezHttpApi = HttpApi.make("zodezidez")
  .addHttpApi(RootHttpApi)
  .addHttpApi(InstanceHttpApi)
  .annotateMerge(OpenApi.annotations({ title: "zodezidez", version: "1.0.0", description: "zodezidez api" }))
  .annotate(HttpApi.AdditionalSchemas, frames)

export const openapi = () => OpenApi.fromApi(ZodezIdezHttpApi)
