// How much of a tool's output the model gets to read at most, and where the whole of it is kept. Without imports of the
// server's own, so that agents can name the folder in their rules.
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"

export const MAX_LINES = 2000
export const MAX_BYTES = 50 * 1024

export const DIR = join(Global.Path.data, "tool-output")
export const GLOB = join(DIR, "*")
