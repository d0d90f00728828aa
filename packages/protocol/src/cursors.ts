// Where a page of sessions or of messages begins. A client gets a cursor as an opaque text and hands it back.
import { AbsolutePath, optional, RelativePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { ListAnchor } from "@zodezidez/schema/session"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Schema } from "effect"
import { InvalidCursorError } from "./errors.ts"

export const Order = Schema.Literals(["asc", "desc"])

const cursorOf = <A>(body: Schema.Codec<A, unknown>) => {
  const text = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(body)))
  return {
    encode: Schema.encodeSync(text),
    decode: (cursor: string) =>
      Effect.mapError(Schema.decodeEffect(text)(cursor), () => new InvalidCursorError({ message: "Invalid cursor" })),
  }
}

const filters = { workspace: optional(WorkspaceID), order: optional(Order), search: optional(Schema.String) }

/** Holds the query too, in the first form that fits it. */
export const SessionsCursor = cursorOf(
  Schema.Union([
    Schema.Struct({ ...filters, directory: AbsolutePath, anchor: ListAnchor }),
    Schema.Struct({ ...filters, project: ProjectID, subpath: optional(RelativePath), anchor: ListAnchor }),
    Schema.Struct({ ...filters, anchor: ListAnchor }),
  ]),
)

export const MessagesCursor = cursorOf(
  Schema.Struct({ id: SessionMessage.ID, order: Order, direction: ListAnchor.fields.direction }),
)
