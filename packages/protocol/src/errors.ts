// The expected failures of the API as clients get them: a JSON object with the kind in `_tag` and, for each kind, a
// status of its own. Whoever raises one writes its message.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

const message = Schema.String
const text = Schema.String

export class InvalidRequestError extends Schema.TaggedError<InvalidRequestError>()(
  "InvalidRequestError",
  { message, kind: optional(text), field: optional(text) },
  { httpApiStatus: 400 },
) {}

export class InvalidCursorError extends Schema.TaggedError<InvalidCursorError>()(
  "InvalidCursorError",
  { message },
  { httpApiStatus: 400 },
) {}

export class UnauthorizedError extends Schema.TaggedError<UnauthorizedError>()(
  "UnauthorizedError",
  { message },
  { httpApiStatus: 401 },
) {}

export class ForbiddenError extends Schema.TaggedError<ForbiddenError>()(
  "ForbiddenError",
  { message },
  { httpApiStatus: 403 },
) {}

export class ProviderNotFoundError extends Schema.TaggedError<ProviderNotFoundError>()(
  "ProviderNotFoundError",
  { providerID: text, message },
  { httpApiStatus: 404 },
) {}

export class SessionNotFoundError extends Schema.TaggedError<SessionNotFoundError>()(
  "SessionNotFoundError",
  { sessionID: text, message },
  { httpApiStatus: 404 },
) {}

export class MessageNotFoundError extends Schema.TaggedError<MessageNotFoundError>()(
  "MessageNotFoundError",
  { sessionID: text, messageID: text, message },
  { httpApiStatus: 404 },
) {}

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()(
  "PermissionNotFoundError",
  { requestID: text, message },
  { httpApiStatus: 404 },
) {}

export class QuestionNotFoundError extends Schema.TaggedError<QuestionNotFoundError>()(
  "QuestionNotFoundError",
  { requestID: text, message },
  { httpApiStatus: 404 },
) {}

export class PtyNotFoundError extends Schema.TaggedError<PtyNotFoundError>()(
  "PtyNotFoundError",
  { ptyID: text, message },
  { httpApiStatus: 404 },
) {}

/** `resource` is the id that is taken. */
export class ConflictError extends Schema.TaggedError<ConflictError>()(
  "ConflictError",
  { message, resource: optional(text) },
  { httpApiStatus: 409 },
) {}

/** `ref` is written to the log together with the failure. */
export class UnknownError extends Schema.TaggedError<UnknownError>()(
  "UnknownError",
  { message, ref: optional(text) },
  { httpApiStatus: 500 },
) {}

export class ServiceUnavailableError extends Schema.TaggedError<ServiceUnavailableError>()(
  "ServiceUnavailableError",
  { message, service: optional(text) },
  { httpApiStatus: 503 },
) {}
