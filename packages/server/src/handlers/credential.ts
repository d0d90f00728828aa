// Answers the routes for changing and removing stored credentials.
import * as Integration from "@zodezidez/core/integration"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"

export const CredentialHandler = HttpApiBuilder.group(Api, "server.credential", (handlers) =>
  handlers.handleAll({
    "credential.update": ({ params: { credentialID }, payload: { label } }) =>
      Integration.Service.use(({ connection }) => connection.update(credentialID, { label })),
    "credential.remove": ({ params: { credentialID } }) =>
      Integration.Service.use(({ connection }) => connection.remove(credentialID)),
  }),
)
