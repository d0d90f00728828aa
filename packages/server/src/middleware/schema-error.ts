// Answers a request that does not match the declaration of its endpoint.
import { InvalidRequestError } from "@zodezidez/protocol/errors"
import { SchemaErrorMiddleware } from "@zodezidez/protocol/middleware/schema-error"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { reject } from "../schema-rejection.ts"

export const schemaErrorLayer = HttpApiMiddleware.layerSchemaErrorTransform(
  SchemaErrorMiddleware,
  reject("...", (message, kind) => new InvalidRequestError({ message, kind })),
)
