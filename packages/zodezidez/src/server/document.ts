// The OpenAPI document. Its schemas take a while to build, so this module is loaded when somebody first asks for it.

import { makeApi } from "@zodezidez/protocol/api"
import * as Credential from "@zodezidez/schema/credential"
import { EventSchema, GlobalEvent } from "@zodezidez/schema/event-frame"
import { Latest } from "@zodezidez/schema/event-manifest"
import * as Integration from "@zodezidez/schema/integration"
import { Source } from "@zodezidez/schema/skill"
import { Rejected, Replied } from "@zodezidez/schema/v1/question"
import { gates } from "@zodezidez/server/api"
import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import { InstanceHttpApi, RootHttpApi } from "./api.ts"
import { matchLegacyOpenApi } from "./document/legacy.ts"

/** What the streams carry, which no route declares. */
const frames = [EventSchema, GlobalEvent, Replied, Rejected]

const ZodezIdezHttpApi = HttpApi.make("zodezidez")
  .addHttpApi(RootHttpApi)
  .addHttpApi(InstanceHttpApi)
  .addHttpApi(makeApi({ definitions: [...Latest.values()], ...gates }))

const PublicApi = ZodezIdezHttpApi.annotateMerge(
  OpenApi.annotations({
    title: "zodezidez",
    version: "1.0.0",
    description: "zodezidez api",
    transform: (document) => matchLegacyOpenApi(document, () => OpenApi.fromApi(ZodezIdezHttpApi)),
  }),
).annotate(HttpApi.AdditionalSchemas, [
  ...frames,
  Credential.Value,
  Integration.Inputs,
  Integration.Method,
  Integration.Ref,
  Source,
])

export const openapi = () => OpenApi.fromApi(PublicApi)
