// The list of models goes past its schema, and each model is written once: there may be thousands.
import * as Catalog from "@zodezidez/core/catalog"
import type * as Model from "@zodezidez/schema/model"
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"
import { withoutSecrets } from "../without-secrets.ts"

/** A catalogue gives the same records until it is rebuilt. Each is kept with the comma before it. */
const written = new WeakMap<Model.Info, Buffer>()

const write = (model: Model.Info, index: number) => {
  let bytes = written.get(model)
  if (!bytes) {
    bytes = Buffer.from(`,${JSON.stringify(withoutSecrets(model))}`)
    written.set(model, bytes)
  }
  return index === 0 ? bytes.subarray(1) : bytes
}

const list = Effect.gen(function* () {
  const { location, data } = yield* response(Catalog.Service.use(({ model }) => model.available()))
  const opening = Buffer.from(`{"location":${JSON.stringify(location)},"data":[`)
  const body = Buffer.concat([opening, ...data.map(write), Buffer.from("]}")])
  return HttpServerResponse.uint8Array(body, { contentType: "application/json" })
})

export const ModelHandler = HttpApiBuilder.group(Api, "server.model", (handlers) =>
  handlers.handle("model.list", () => list),
)
