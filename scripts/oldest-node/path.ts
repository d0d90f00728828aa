// The executable of the oldest Node that the bundled server must run on; none on a platform that has no such package.
import { join } from "node:path"

const installed = process.platform === "linux" && process.arch === "x64"

export const oldestNode = installed ? join(import.meta.dirname, "node_modules/node/bin/node") : undefined
