// Builds for a person at a terminal: one line when there is something to build, the whole output when it fails.
import { ensureBuilt } from "./index.ts"
import type { Target } from "./paths.ts"

export const buildAloud = async <T extends Target>(wanted: ReadonlyArray<T>) => {
  let said = false
  const announce = () => {
    if (!said) console.error("Building the app…")
    said = true
  }
  try {
    return await ensureBuilt(wanted, announce)
  } catch (error) {
    console.error((error as Error).message)
    return process.exit(1)
  }
}
