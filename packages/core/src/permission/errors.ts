// Why an action may not go ahead.
import { ID, Ruleset } from "@zodezidez/schema/permission"
import { Schema } from "effect"

/** The agent's rules deny it. */
export class BlockedError extends Schema.TaggedError<BlockedError>()("PermissionV2.BlockedError", { rules: Ruleset }) {}

/** The user rejected it, and said why. */
export class CorrectedError extends Schema.TaggedError<CorrectedError>()("PermissionV2.CorrectedError", {
  feedback: Schema.String,
}) {}

/** The user rejected it or another request of its session, or the location has ended. */
export class DeclinedError extends Schema.TaggedError<DeclinedError>()("PermissionV2.DeclinedError", {}) {}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("PermissionV2.NotFoundError", {
  requestID: ID,
}) {}
