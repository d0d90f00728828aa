// Announces that a file appeared, changed or went away, whoever noticed it.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"

const Updated = define({
  type: "file.watcher.updated",
  schema: {
    /** The absolute path. */
    file: Schema.String,
    event: Schema.Literals(["add", "change", "unlink"]),
  },
})
export const Event = { Updated, Definitions: inventory(Updated) }
