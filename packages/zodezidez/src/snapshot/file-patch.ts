// Gives Git's patch of one file the headings that every other patch in a session has.
import type { FileDiff } from "@zodezidez/schema/revert"
import { emptyPatch } from "../git/patch.ts"

/** From the first hunk on. A file that became a link, or the other way round, has two parts with a heading each. */
const hunks = (patch: string) =>
  patch
    .split(/^(?=diff --git )/m)
    .map((part) => {
      const start = part.indexOf("\n@@ ")
      return start === -1 ? "" : part.slice(start + 1)
    })
    .join("")

/** Binary and very large files have an empty patch. */
export const filePatch = ({ path, patch }: Pick<FileDiff, "path" | "patch">) =>
  patch === "" ? "" : emptyPatch(path) + hunks(patch)
