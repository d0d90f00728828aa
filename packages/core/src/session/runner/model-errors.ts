// Why a session has no model that it could run with.
import { SessionID } from "@zodezidez/schema/session-id"
import { Schema } from "effect"

/**
 * Spread into the three errors below that can name a model.
 */
const model = { providerID: Schema.String, modelID: Schema.String }

/**
 * Carries the session alone, because it is raised where the session names no model and neither the
 * default nor an available one is supported.
 */
export class ModelNotSelectedError extends Schema.TaggedError<ModelNotSelectedError>()(
  "SessionRunnerModel.ModelNotSelectedError",
  { sessionID: SessionID },
) {
  override get message() {
    return `No model is available for session ${this.sessionID}`
  }
}

export class ModelUnavailableError extends Schema.TaggedError<ModelUnavailableError>()(
  "SessionRunnerModel.ModelUnavailableError",
  model,
) {
  override get message() {
    return `Model unavailable: ${this.providerID}/${this.modelID}`
  }
}

/**
 * `variant` is the name that the session asked for. A missing variant of the model's own raises
 * nothing, as `withVariant` then goes on without one.
 */
export class VariantUnavailableError extends Schema.TaggedError<VariantUnavailableError>()(
  "SessionRunnerModel.VariantUnavailableError",
  { ...model, variant: Schema.String },
) {
  override get message() {
    return `Variant unavailable for ${this.providerID}/${this.modelID}: ${this.variant}`
  }
}

export class UnsupportedApiError extends Schema.TaggedError<UnsupportedApiError>()(
  "SessionRunnerModel.UnsupportedApiError",
  { ...model, api: Schema.String },
) {
  override get message() {
    return `Unsupported API for ${this.providerID}/${this.modelID}: ${this.api}`
  }
}

export type ResolutionError =
  ModelNotSelectedError | ModelUnavailableError | VariantUnavailableError | UnsupportedApiError
