// Steps on the local disk whose failure is an answer. The user is told a fixed sentence, never the system's reason.
import { lstat, open, realpath, rm, stat } from "node:fs/promises"

const nothing = () => undefined

export const realPathOf = (path: string) => realpath(path).catch(nothing)

/** Follows links. */
export const statOf = (path: string) => stat(path).catch(nothing)

/** Does not follow a link. */
export const entryOf = (path: string) => lstat(path).catch(nothing)

/** A broken link takes its name too. */
export const isTaken = async (path: string) => (await entryOf(path)) !== undefined

export const succeeds = (step: Promise<unknown>) =>
  step.then(
    () => true,
    () => false,
  )

/** Never replaces anything, and leaves no half-written file behind. */
export async function createExclusively(path: string, content: Uint8Array | string): Promise<boolean> {
  const file = await open(path, "wx").catch(nothing)
  if (!file) return false
  if (await succeeds(file.writeFile(content).finally(() => file.close()))) return true
  await succeeds(rm(path))
  return false
}
