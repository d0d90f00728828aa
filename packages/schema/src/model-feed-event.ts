// Announces that the model catalogue was fetched anew.
import { define, inventory } from "./event.ts"

export const Refreshed = define({ type: "model-feed.refreshed", schema: {} })

export const Definitions = inventory(Refreshed)
