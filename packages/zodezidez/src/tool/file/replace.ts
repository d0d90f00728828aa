// Replaces a piece of a text that the model gives more or less as it reads. The strictest reading that names one place
// wins; where the text could stand for several places, or for much more than was given, nothing is replaced.

import { countLines } from "../../util/count-lines.ts"
import { replacers } from "./replacers.ts"

export class ReplaceError extends Error {
  readonly _tag = "ReplaceError"
}

export const IDENTICAL = "No changes to apply: oldString and newString are identical."
export const EMPTY =
  "oldString cannot be empty when editing an existing file. Provide the exact text to replace, or use write for an intentional full-file replacement."
const NOT_FOUND =
  "Could not find oldString in the file. It must match exactly, including whitespace, indentation, and line endings."
const AMBIGUOUS = "Found multiple matches for oldString. Provide more surrounding context to make the match unique."
const DISPROPORTIONATE =
  "Refusing replacement because the matched span is much larger than oldString. Re-read the file and provide the full exact oldString for the intended replacement."

export const isDisproportionateMatch = (candidate: string, oldString: string) => {
  const [found, given] = [countLines(candidate), countLines(oldString)]
  if (found >= Math.max(given + 3, given * 2)) return true
  if (given === 1) return false
  const length = oldString.trim().length
  return candidate.trim().length > Math.max(length + 500, length * 4)
}

/** The content with the new text in place of the old one. Throws a `ReplaceError` with advice for the model. */
export const replace = (content: string, oldString: string, newString: string, replaceAll = false) => {
  if (oldString === newString) throw new ReplaceError(IDENTICAL)
  if (oldString === "") throw new ReplaceError(EMPTY)
  // A looser reading may fit only one of the two places, but it is no more the one that was meant.
  if (!replaceAll && content.indexOf(oldString) !== content.lastIndexOf(oldString)) throw new ReplaceError(AMBIGUOUS)
  const tried = new Set([""])
  let isThere = false
  for (const replacer of replacers) {
    for (const candidate of replacer(content, oldString)) {
      if (tried.has(candidate)) continue
      tried.add(candidate)
      const at = content.indexOf(candidate)
      if (at < 0) continue
      isThere = true
      if (isDisproportionateMatch(candidate, oldString)) throw new ReplaceError(DISPROPORTIONATE)
      if (replaceAll) return content.replaceAll(candidate, () => newString)
      if (content.lastIndexOf(candidate) !== at) continue
      return content.slice(0, at) + newString + content.slice(at + candidate.length)
    }
  }
  throw new ReplaceError(isThere ? AMBIGUOUS : NOT_FOUND)
}
