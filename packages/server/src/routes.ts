// The location API with its handlers and gates, ready to be served beside other routes.
import { Layer } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "./api.ts"
import { handlers } from "./handlers.ts"
import { authorizationLayer } from "./middleware/authorization.ts"
import { locationLayer } from "./middleware/location.ts"
import { schemaErrorLayer } from "./middleware/schema-error.ts"
import { sessionLocationLayer } from "./middleware/session-location.ts"

export const routes = HttpApiBuilder.layer(Api).pipe(
  Layer.provide(handlers),
  Layer.provide([authorizationLayer, locationLayer, sessionLocationLayer, schemaErrorLayer]),
)
