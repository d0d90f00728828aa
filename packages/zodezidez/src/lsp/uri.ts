// Files as language servers name them.
import { fileURLToPath, pathToFileURL } from "node:url"
import { normalizePath } from "@zodezidez/core/util/path"

export const toUri = (path: string) => pathToFileURL(path).href

/** The path of a file that a server names; nothing for what is no file of this machine. */
export const fromUri = (uri: unknown) => {
  if (typeof uri !== "string" || !uri.startsWith("file://")) return undefined
  try {
    return normalizePath(fileURLToPath(uri))
  } catch {
    return undefined
  }
}
