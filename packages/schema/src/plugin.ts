// What is known of a location's plugins outside of it.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"

export const ID = Schema.String.pipe(Schema.brand("Plugin.ID"))
export type ID = typeof ID.Type

/** Published after every load that succeeded. */
const Added = define({ type: "plugin.added", schema: { id: ID } })
export const Event = { Added, Definitions: inventory(Added) }
