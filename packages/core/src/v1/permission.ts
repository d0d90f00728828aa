// The permission records of the first-generation engine, with the errors that end a tool call. Their messages are what
// the model gets to read.
import * as PermissionV1 from "@zodezidez/schema/v1/permission"
import { Schema } from "effect"

export * from "@zodezidez/schema/v1/permission"

/** The user said no, and the agent stops. */
export class RejectedError extends Schema.TaggedError<RejectedError>()("PermissionRejectedError", {}) {
  override get message() {
    return "The user rejected permission to use this specific tool call."
  }
}

/** The user said what to do instead, and the agent goes on with that. */
export class CorrectedError extends Schema.TaggedError<CorrectedError>()("PermissionCorrectedError", {
  feedback: Schema.String,
}) {
  override get message() {
    return `The user rejected permission to use this specific tool call with the following feedback: ${this.feedback}`
  }
}

// A struct would put the fields of every rule into its own order, and the message shows them as they were written.
const RulesAsWritten = Schema.declare(Schema.is(PermissionV1.Ruleset))

export class DeniedError extends Schema.TaggedError<DeniedError>()("PermissionDeniedError", {
  ruleset: RulesAsWritten,
}) {
  override get message() {
    return `The user has specified a rule which prevents you from using this specific tool call. Here are some of the relevant rules ${JSON.stringify(this.ruleset)}`
  }
}

/** The request was never made, or is settled already. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Permission.NotFoundError", {
  requestID: PermissionV1.ID,
}) {}
