// Announces versions of the program itself.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"

/**
 * Neither event sets `durable`, so both are left out of the sync frames and have no versioned key.
 */
export const Updated = define({ type: "installation.updated", schema: { version: Schema.String } })
export const UpdateAvailable = define({ type: "installation.update-available", schema: { version: Schema.String } })
export const Definitions = inventory(Updated, UpdateAvailable)
