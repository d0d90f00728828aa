// What the rest of the server knows about cloud accounts, and how their operations fail.
import { Schema } from "effect"

/**
 * The value and the type share a name, so one import gives both the decoder and the type. A brand
 * exists for the type checker only: at run time each string passes, but an `OrgID` cannot be
 * handed over where an `AccountID` is expected.
 */
export const AccountID = Schema.String.pipe(Schema.brand("AccountID"))
export type AccountID = typeof AccountID.Type
export const OrgID = Schema.String.pipe(Schema.brand("OrgID"))
export type OrgID = typeof OrgID.Type
export const AccessToken = Schema.String.pipe(Schema.brand("AccessToken"))
export type AccessToken = typeof AccessToken.Type
export const RefreshToken = Schema.String.pipe(Schema.brand("RefreshToken"))
export type RefreshToken = typeof RefreshToken.Type
export const DeviceCode = Schema.String.pipe(Schema.brand("DeviceCode"))
export type DeviceCode = typeof DeviceCode.Type
export const UserCode = Schema.String.pipe(Schema.brand("UserCode"))
export type UserCode = typeof UserCode.Type

/**
 * The organisation may be null but its key has to be there, so "none chosen" is stated and not
 * left out.
 */
export class Account extends Schema.Class<Account>("Account")({
  id: AccountID,
  email: Schema.String,
  /** The base address of its account service. */
  url: Schema.String,
  active_org_id: Schema.NullOr(OrgID),
}) {}

export class Org extends Schema.Class<Org>("Org")({ id: OrgID, name: Schema.String }) {}

/** A sign-in that waits for the user's approval. */
export class Login extends Schema.Class<Login>("Login")({
  code: DeviceCode,
  user: UserCode,
  /** Where the user approves. */
  url: Schema.String,
  server: Schema.String,
  /** How long the code can be approved. */
  expiry: Schema.Duration,
  /** The pause between two polls. */
  interval: Schema.Duration,
}) {}

/**
 * The outcomes of a poll are plain tagged values, not errors. A caller tells them apart by `_tag`,
 * and even a denial or an expiry arrives as a result.
 */
export class PollSuccess extends Schema.TaggedClass<PollSuccess>()("PollSuccess", { email: Schema.String }) {}
export class PollPending extends Schema.TaggedClass<PollPending>()("PollPending", {}) {}
/** The caller asks too often. */
export class PollSlow extends Schema.TaggedClass<PollSlow>()("PollSlow", {}) {}
export class PollExpired extends Schema.TaggedClass<PollExpired>()("PollExpired", {}) {}
export class PollDenied extends Schema.TaggedClass<PollDenied>()("PollDenied", {}) {}
/**
 * Carries whatever went wrong without constraining its shape.
 */
export class PollError extends Schema.TaggedClass<PollError>()("PollError", { cause: Schema.Unknown }) {}

/**
 * A new outcome has to be added here too, or neither the schema nor the type derived from it will
 * accept it.
 */
export const PollResult = Schema.Union([PollSuccess, PollPending, PollSlow, PollExpired, PollDenied, PollError])
export type PollResult = typeof PollResult.Type

/**
 * Shared by the two errors below, which therefore differ in their tag alone; that tag is what a
 * handler selects on.
 */
const failure = { message: Schema.String, cause: Schema.optional(Schema.Defect()) }

export class AccountRepoError extends Schema.TaggedError<AccountRepoError>()("AccountRepoError", failure) {}
export class AccountServiceError extends Schema.TaggedError<AccountServiceError>()("AccountServiceError", failure) {}

/** The account service could not be reached. */
export class AccountTransportError extends Schema.TaggedError<AccountTransportError>()("AccountTransportError", {
  method: Schema.String,
  url: Schema.String,
  description: Schema.optional(Schema.String),
  cause: Schema.optional(Schema.Defect()),
}) {
  /**
   * Built from the fields at each access, since this error has no `message` field as the other two
   * have. A missing or empty description is left out and leaves no blank line: the text has three
   * lines without one and four with it.
   */
  override get message() {
    return [
      `Could not reach ${this.method} ${this.url}.`,
      "This failed before the server returned an HTTP response.",
      ...(this.description ? [this.description] : []),
      "Check your network, proxy, or VPN configuration and try again.",
    ].join("\n")
  }
}

export type AccountError = AccountRepoError | AccountServiceError | AccountTransportError
