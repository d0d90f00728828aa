// Answers the routes for the agent's permission requests.
import { permissionNotFound } from "@zodezidez/server/not-found"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Permission from "../../permission/index.ts"
import { PermissionApi } from "../groups/permission.ts"

/**
 * The service is fetched once, when the group is built, and both routes share it.
 */
export const permissionHandlers = HttpApiBuilder.group(PermissionApi, "permission", (handlers) =>
  Effect.map(Permission.Service, (permissions) =>
    handlers.handleAll({
      list: Effect.fn("PermissionHttpApi.list")(() => permissions.list()),
      reply: Effect.fn("PermissionHttpApi.reply")(function* ({ params, payload }) {
        // The payload is spread last, so it would win over a path parameter of the same name. A
        // failed reply is answered as a permission that was not found.
        yield* Effect.mapError(permissions.reply({ ...params, ...payload }), permissionNotFound)
        return true
      }),
    }),
  ),
)
