// Whether a project's folder is still there on this machine.
import { stat } from "node:fs/promises"
import { resolve } from "node:path"

/** The absolute path, links left as they are; empty for anything but an existing directory. Never fails. */
export async function existingProjectDirectory(directory: string): Promise<string> {
  if (!directory.trim()) return ""
  const path = resolve(directory)
  return stat(path).then(
    (entry) => (entry.isDirectory() ? path : ""),
    () => "",
  )
}
