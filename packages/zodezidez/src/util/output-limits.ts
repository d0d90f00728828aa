// How much of a tool's output the model gets to read at most, and where the whole of it is kept. Without imports of the
// server's own, so that agents can name the folder in their rules.
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { MANAGED_DIRECTORY } from "@zodezidez/core/tool/saved-outputs"

export { MAX_BYTES, MAX_LINES } from "@zodezidez/core/tool/saved-outputs"

export const DIR = join(Global.Path.data, MANAGED_DIRECTORY)
export const GLOB = join(DIR, "*")
