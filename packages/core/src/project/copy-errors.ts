// How making and removing a project's copies fails, beside the failures of Git.
import { AbsolutePath } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * The fields are shared, so the errors about a directory all carry it under one name, as do those
 * about a strategy.
 */
const directory = { directory: AbsolutePath }
const strategy = { strategy: Schema.String }

export class SourceDirectoryNotFoundError extends Schema.TaggedError<SourceDirectoryNotFoundError>()(
  "ProjectCopy.SourceDirectoryNotFoundError",
  directory,
) {
  override get message() {
    return `Project copy source not found: ${this.directory}`
  }
}

/**
 * Carries the last place that was tried, so after ten taken names it is the one ending in `-10`.
 */
export class DestinationExistsError extends Schema.TaggedError<DestinationExistsError>()(
  "ProjectCopy.DestinationExistsError",
  directory,
) {
  override get message() {
    return `Project copy destination already exists: ${this.directory}`
  }
}

/**
 * Its tag is matched by name in the copy service, where a source that a strategy cannot open
 * counts as having no copies. Renaming the tag means changing both.
 */
export class DirectoryUnavailableError extends Schema.TaggedError<DirectoryUnavailableError>()(
  "ProjectCopy.DirectoryUnavailableError",
  directory,
) {
  override get message() {
    return `Project copy directory unavailable: ${this.directory}`
  }
}

/**
 * Raised for a directory that is not recorded, and for one recorded without a strategy, which is
 * an original.
 */
export class InvalidDirectoryError extends Schema.TaggedError<InvalidDirectoryError>()(
  "ProjectCopy.InvalidDirectoryError",
  directory,
) {
  override get message() {
    return `Invalid project copy directory: ${this.directory}`
  }
}

export class StrategyUnavailableError extends Schema.TaggedError<StrategyUnavailableError>()(
  "ProjectCopy.StrategyUnavailableError",
  strategy,
) {
  override get message() {
    return `Project copy strategy unavailable: ${this.strategy}`
  }
}

export class DuplicateStrategyError extends Schema.TaggedError<DuplicateStrategyError>()(
  "ProjectCopy.DuplicateStrategyError",
  strategy,
) {
  override get message() {
    return `Project copy strategy already registered: ${this.strategy}`
  }
}
