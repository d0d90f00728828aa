// The expected failures of the instance and root routes. Raise one in a handler whose endpoint declares it. Newer kinds
// carry their tag in `_tag`; those of the first generation are {name, data}.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export { PermissionNotFoundError, PtyNotFoundError, QuestionNotFoundError } from "@zodezidez/protocol/errors"

const text = Schema.String

/** The session's loop is running. */
export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()(
  "SessionBusyError",
  { sessionID: text, message: text },
  { httpApiStatus: 409 },
) {}

/** Files could not be written, and all stay as they were. `files` names those, by their paths in the checkout. */
export class SessionRevertError extends Schema.TaggedError<SessionRevertError>()(
  "SessionRevertError",
  { sessionID: text, message: text, files: Schema.Array(text) },
  { httpApiStatus: 500 },
) {}

export class McpServerNotFoundError extends Schema.TaggedError<McpServerNotFoundError>()(
  "McpServerNotFoundError",
  { name: text, message: text },
  { httpApiStatus: 404 },
) {}

export class ProjectNotFoundError extends Schema.TaggedError<ProjectNotFoundError>()(
  "ProjectNotFoundError",
  { projectID: text, message: text },
  { httpApiStatus: 404 },
) {}

export class PtyForbiddenError extends Schema.TaggedError<PtyForbiddenError>()(
  "PtyForbiddenError",
  { message: text },
  { httpApiStatus: 403 },
) {}

export class NotFoundError extends Schema.Error<NotFoundError>("NotFoundError")(
  { name: Schema.tag("NotFoundError"), data: Schema.Struct({ message: text }) },
  { httpApiStatus: 404 },
) {}

export const notFound = (message: string) => new NotFoundError({ data: { message } })

/** Every endpoint answers this to a request that does not match its declaration. `kind` names the part at fault. */
export class BadRequestError extends Schema.Error<BadRequestError>("BadRequestError")(
  {
    name: Schema.tag("BadRequest"),
    data: Schema.Struct({
      message: text,
      kind: optional(Schema.Literals(["Params", "Headers", "Query", "Body", "Payload"])),
    }),
  },
  { httpApiStatus: 400 },
) {}

export const badRequest = (message: string) => new BadRequestError({ data: { message } })
