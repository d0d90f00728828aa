// The permission requests that wait in a location, and those answers that were given for good.
import * as Location from "@zodezidez/core/location"
import * as Permission from "@zodezidez/core/permission"
import * as PermissionSaved from "@zodezidez/core/permission/saved"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { asData, response } from "../location.ts"
import { permissionNotFound } from "../not-found.ts"
import { found } from "../session-errors.ts"

const owned = Effect.fnUntraced(function* (params: { readonly sessionID: string; readonly requestID: Permission.ID }) {
  const request = yield* Permission.Service.use(({ get }) => get(params.requestID))
  return request?.sessionID === params.sessionID ? request : yield* permissionNotFound(params)
})

export const PermissionHandler = HttpApiBuilder.group(
  Api,
  "server.permission",
  Effect.fnUntraced(function* (handlers) {
    const saved = yield* PermissionSaved.Service

    return handlers.handleAll({
      "permission.request.list": () => response(Permission.Service.use(({ list }) => list())),
      "permission.saved.list": Effect.fnUntraced(function* ({ query }) {
        return { data: yield* saved.list({ projectID: query.projectID ?? (yield* Location.Service).project.id }) }
      }),
      "permission.saved.remove": ({ params }) => saved.remove(params.id),
      "session.permission.create": Effect.fnUntraced(function* ({ params, payload }) {
        const permissions = yield* Permission.Service
        return { data: yield* Effect.catchTags(permissions.ask({ ...payload, ...params }), found) }
      }),
      "session.permission.list": ({ params }) =>
        asData(Permission.Service.use(({ forSession }) => forSession(params.sessionID))),
      "session.permission.get": ({ params }) => asData(owned(params)),
      "session.permission.reply": Effect.fnUntraced(function* ({ params, payload }) {
        const { id: requestID } = yield* owned(params)
        yield* Permission.Service.use(({ reply }) =>
          Effect.mapError(reply({ requestID, ...payload }), permissionNotFound),
        )
      }),
    })
  }),
)
