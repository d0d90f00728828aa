// Declares the answer to a malformed request; the server package implements it.
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { InvalidRequestError } from "../errors.ts"

/**
 * Answers a request that does not match the declaration of its endpoint. That of the first-generation APIs has the same
 * key, so each layer must be given to its own API only.
 */
export class SchemaErrorMiddleware extends HttpApiMiddleware.Service<SchemaErrorMiddleware>()(
  "@zodezidez/HttpApiSchemaError",
  { error: InvalidRequestError },
) {}
