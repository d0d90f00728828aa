// Moves a session between the directories of its project, and so belongs to none of their instances.
import * as MoveSession from "@zodezidez/core/control-plane/move-session"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, rootApi } from "../declaration.ts"

/**
 * Sent with status 400. The tag fixes `name` to one value, by which a client can tell this error
 * from others, and the readable text sits in `data.message`.
 */
export class MoveSessionError extends Schema.Error<MoveSessionError>("MoveSessionError")(
  { name: Schema.tag("MoveSessionError"), data: Schema.Struct({ message: Schema.String }) },
  { httpApiStatus: 400 },
) {}

/**
 * No routing query is taken, unlike in the groups built with `instanceApi`. The payload is a plain
 * struct made anew from the fields of `Input`: it follows them when they change, but takes over
 * nothing else that `Input` declares. Success has an empty body.
 */
export const ControlPlaneApi = rootApi(
  HttpApiGroup.make("controlPlane")
    .annotateMerge(OpenApi.annotations({ title: "controlPlane", description: "Control-plane orchestration routes." }))
    .add(
      HttpApiEndpoint.post("moveSession", "/experimental/control-plane/move-session", {
        payload: Schema.Struct(MoveSession.Input.fields),
        success: HttpApiSchema.NoContent.annotate({ description: "Session moved" }),
        error: MoveSessionError,
      }).annotateMerge(
        describe(
          "experimental.controlPlane.moveSession",
          "Move session",
          "Move a session to another project directory, optionally transferring local changes.",
        ),
      ),
    ),
)
