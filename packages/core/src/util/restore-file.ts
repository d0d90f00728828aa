// Files of the user's project are written in place, so a write that fails leaves one cut short.
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"

/** Puts the old content back. The disk may be full, but there was room for that. */
export const restoreFile = (fs: Pick<FSUtil.Interface, "writeFile">, path: string, before: Uint8Array) =>
  Effect.catch(fs.writeFile(path, before), ({ message }) =>
    Effect.logWarning("failed to restore a file after a failed write", { path, error: message }),
  )
