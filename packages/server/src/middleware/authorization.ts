// Lets in who has the server's credential, or brings a terminal's ticket. The location middleware checks the ticket.
import { UnauthorizedError } from "@zodezidez/protocol/errors"
import { HttpApiAuthorization } from "@zodezidez/protocol/middleware/authorization"
import { Effect, Layer } from "effect"
import * as HttpEffect from "effect/http/HttpEffect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as ServerAuth from "../auth.ts"
import { hasPtyConnectTicketURL } from "../pty-ticket.ts"

const refuse = Effect.andThen(
  HttpEffect.appendPreResponseHandler((_, response) =>
    Effect.succeed(HttpServerResponse.setHeader(response, "www-authenticate", ServerAuth.WWW_AUTHENTICATE)),
  ),
  Effect.suspend(() => Effect.fail(new UnauthorizedError({ message: "Authentication required" }))),
)

export const authorizationLayer = Layer.effect(
  HttpApiAuthorization,
  Effect.map(ServerAuth.ServerAuthConfig, (config) => {
    const passes = (request: HttpServerRequest) =>
      !ServerAuth.required(config) ||
      hasPtyConnectTicketURL(request.url) ||
      ServerAuth.authorized(ServerAuth.credentialFromRequest(request), config)
    return HttpApiAuthorization.of(
      Effect.fnUntraced(function* (handle) {
        return passes(yield* HttpServerRequest) ? yield* handle : yield* refuse
      }),
    )
  }),
)
