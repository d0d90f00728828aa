// The one spelling of a local folder under which two names of it are equal.
import { realpath } from "node:fs/promises"
import { resolve } from "node:path"

/** A folder that is gone keeps its absolute path. */
export async function canonicalDirectory(directory: string): Promise<string> {
  const absolute = resolve(directory)
  const real = await realpath(absolute).catch(() => absolute)
  return process.platform === "win32" ? real.toLowerCase() : real
}
