// The catalogue of providers and models says only that it changed; listeners read it anew.
import { define, inventory } from "./event.ts"

const Updated = define({ type: "catalog.updated", schema: {} })
export const Event = { Updated, Definitions: inventory(Updated) }
