// The failure that the stores of sessions and of documents share.
import { Schema } from "effect"

/** A session, a message or a document that is not there. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("NotFoundError", { message: Schema.String }) {}
