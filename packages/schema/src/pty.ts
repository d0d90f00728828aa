// Terminals as clients of the server see them, and the events that announce their changes.
import { Schema } from "effect"
import { NonNegativeInt, optional, PositiveInt, prefixed } from "./base.ts"
import { define, inventory } from "./event.ts"
import * as Identifier from "./identifier.ts"

/**
 * `create` passes the new id through `ID.make`, so it meets the same prefix check as one that is
 * decoded.
 */
export const ID = Object.assign(prefixed("pty").pipe(Schema.brand("Pty.ID")), {
  create: () => ID.make(`pty_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

/**
 * `exitCode` isn't tied to `status` by the schema: a record marked "exited" decodes without one,
 * so readers must allow for its absence.
 */
export const Info = Schema.Struct({
  id: ID,
  title: Schema.String,
  command: Schema.String,
  args: Schema.Array(Schema.String),
  cwd: Schema.String,
  status: Schema.Literals(["running", "exited"]),
  pid: NonNegativeInt,
  exitCode: optional(NonNegativeInt),
}).annotate({ identifier: "Pty" })
export type Info = typeof Info.Type

/**
 * Every field may be left out, so an empty object is valid input. `env` has no counterpart in
 * `Info`, so the events that carry `Info` don't declare it.
 */
export const CreateInput = Schema.Struct({
  command: optional(Schema.String),
  args: optional(Schema.Array(Schema.String)),
  cwd: optional(Schema.String),
  title: optional(Schema.String),
  env: optional(Schema.Record(Schema.String, Schema.String)),
})
export type CreateInput = typeof CreateInput.Type

/**
 * Title and size can change independently, but a size needs both numbers: `{ rows: 24 }` alone is
 * refused, and so is a zero.
 */
export const UpdateInput = Schema.Struct({
  title: optional(Schema.String),
  size: optional(Schema.Struct({ rows: PositiveInt, cols: PositiveInt })),
})
export type UpdateInput = typeof UpdateInput.Type

/**
 * Created and updated events carry the full record, so a receiver can replace its copy without
 * merging.
 */
const Created = define({ type: "pty.created", schema: { info: Info } })
const Updated = define({ type: "pty.updated", schema: { info: Info } })
/**
 * Here the exit code is required, unlike in `Info`, and the terminal is named by id only.
 */
const Exited = define({ type: "pty.exited", schema: { id: ID, exitCode: NonNegativeInt } })
const Deleted = define({ type: "pty.deleted", schema: { id: ID } })
/**
 * A new event has to be added twice: as a member and in the `inventory` call.
 */
export const Event = { Created, Updated, Exited, Deleted, Definitions: inventory(Created, Updated, Exited, Deleted) }
