// Files of the user's project are written in place, so a write that fails leaves one cut short.
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"

/**
 * Puts the old content back, or removes what was new. The disk may be full, but there was room for the old content. The
 * caller hears of the failed write; that a file which was never made can't be removed adds nothing.
 */
export const restoreFile = (
  fs: Pick<FSUtil.Interface, "writeFile" | "remove">,
  path: string,
  before: Uint8Array | undefined,
) =>
  before === undefined
    ? Effect.ignore(fs.remove(path))
    : Effect.catch(fs.writeFile(path, before), ({ message }) =>
        Effect.logWarning("failed to restore a file after a failed write", { path, error: message }),
      )
