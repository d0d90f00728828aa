// How a sign-in to an integration fails.
import { AttemptID } from "@zodezidez/schema/integration-id"
import { Effect, Schema } from "effect"

export class CodeRequiredError extends Schema.TaggedError<CodeRequiredError>()("Integration.CodeRequired", {
  attemptID: AttemptID,
}) {}

/** A plugin's part of a sign-in, or of a refresh, has failed. */
export class AuthorizationError extends Schema.TaggedError<AuthorizationError>()("Integration.Authorization", {
  cause: Schema.Defect(),
}) {
  override get message() {
    return this.cause instanceof Error ? this.cause.message : String(this.cause)
  }
}

/** Runs what a plugin gave for a step. Whether it fails or throws is all the same to the user. */
export const authorizing = <A, R>(step: () => Effect.Effect<A, unknown, R>) =>
  Effect.suspend(step).pipe(
    Effect.catchDefect(Effect.fail),
    Effect.mapError((cause) => new AuthorizationError({ cause })),
  )
