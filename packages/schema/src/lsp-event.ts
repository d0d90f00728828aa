// Announces that the language servers of a project directory came up or went away.
import { define, inventory } from "./event.ts"

export const Updated = define({ type: "lsp.updated", schema: {} })

export const Definitions = inventory(Updated)
