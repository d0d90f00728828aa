// Declares the check of the server's password; the server package implements it.
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { UnauthorizedError } from "../errors.ts"

/** The first gate of every route. */
export class HttpApiAuthorization extends HttpApiMiddleware.Service<HttpApiAuthorization>()(
  "@zodezidez/HttpApiAuthorization",
  { error: UnauthorizedError },
) {}
