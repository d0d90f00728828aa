// How bringing a clone up to date fails.
import { Schema } from "effect"

const text = Schema.String
const ofRepository = { repository: text, message: text }

export class InvalidRepositoryError extends Schema.TaggedError<InvalidRepositoryError>()(
  "RepositoryCacheInvalidRepositoryError",
  ofRepository,
) {}

export class InvalidBranchError extends Schema.TaggedError<InvalidBranchError>()("RepositoryCacheInvalidBranchError", {
  branch: text,
  message: text,
}) {}

export class CloneFailedError extends Schema.TaggedError<CloneFailedError>()(
  "RepositoryCacheCloneFailedError",
  ofRepository,
) {}

export class FetchFailedError extends Schema.TaggedError<FetchFailedError>()(
  "RepositoryCacheFetchFailedError",
  ofRepository,
) {}

export class CheckoutFailedError extends Schema.TaggedError<CheckoutFailedError>()(
  "RepositoryCacheCheckoutFailedError",
  { ...ofRepository, branch: text },
) {}

export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()(
  "RepositoryCacheResetFailedError",
  ofRepository,
) {}

export class LockFailedError extends Schema.TaggedError<LockFailedError>()("RepositoryCacheLockFailedError", {
  localPath: text,
  message: text,
}) {}

export class OperationError extends Schema.TaggedError<OperationError>()("RepositoryCacheOperationError", {
  operation: Schema.Literals(["ensure cache directory", "remove stale cache"]),
  path: text,
  message: text,
}) {}

const Failure = Schema.Union([
  InvalidRepositoryError,
  InvalidBranchError,
  CloneFailedError,
  FetchFailedError,
  CheckoutFailedError,
  ResetFailedError,
  LockFailedError,
  OperationError,
])
export type Failure = typeof Failure.Type

export const isError = Schema.is(Failure)
