// Answers a request that does not match the declaration of its endpoint.
import { reject } from "@zodezidez/server/schema-rejection"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { BadRequestError } from "../errors.ts"

export class SchemaErrorMiddleware extends HttpApiMiddleware.Service<SchemaErrorMiddleware>()(
  "@zodezidez/HttpApiSchemaError",
  { error: BadRequestError },
) {}

export const layer = HttpApiMiddleware.layerSchemaErrorTransform(
  SchemaErrorMiddleware,
  reject("…", (message, kind) => new BadRequestError({ data: { message, kind } })),
)
