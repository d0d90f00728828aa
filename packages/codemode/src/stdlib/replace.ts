// `replace` and `replaceAll`. The result is put together here, piece by piece, since the host's own would build a text
// of any size, and can't wait for a callback.
import { boundedData } from "../data-boundary.ts"
import type { Task } from "../interpreter/model.ts"
import { collect } from "../sizes.ts"
import type { Callback } from "./callbacks.ts"
import { allMatches, firstMatch, type Match, requireGlobal } from "./regexp.ts"
import { occurrences } from "./text-search.ts"
import { coerceToString, limitedText } from "./value.ts"

/**
 * Finds the matches first, then builds the new text from them in order. Both `replaceWithText` and
 * `replaceWithCallback` keep in `position` the end of the last match, copy the text up to the next
 * match, add the replacement and finish with the rest. The list is complete before the first
 * callback runs, so a callback that uses the same expression can't disturb the search. An empty
 * list leaves the text as it was.
 */
export const findMatches = (text: string, pattern: string | RegExp, name: string): Array<Match> => {
  const isAll = name === "replaceAll"
  if (typeof pattern === "string") {
    const found = occurrences(text, pattern)
    // A string is searched for literally. Each find is shaped like a match without groups, so
    // later steps need no second case.
    return collect((isAll ? found : found.take(1)).map((index) => Object.assign([pattern], { index })))
  }
  if (isAll) requireGlobal(pattern, name, "String.replace to replace only the first match")
  if (!pattern.global) return [firstMatch(text, pattern)].filter((match) => match !== null)
  // `allMatches` starts at `lastIndex`, so a value left by an earlier `test` would skip matches.
  pattern.lastIndex = 0
  return allMatches(text, pattern)
}

const endOf = (match: Match) => match.index + match[0]!.length

/** What a dollar sign and the characters after it stand for. */
const substitute = (token: string, match: Match, text: string): string => {
  const rest = token.slice(1)
  if (rest === "$") return "$"
  if (rest === "&") return match[0]!
  if (rest === "`") return text.slice(0, match.index)
  if (rest === "'") return text.slice(endOf(match))
  if (rest.startsWith("<")) return (match.groups?.[rest.slice(1, -1)] as string | undefined) ?? ""
  const group = Number(rest)
  if (group >= 1 && group < match.length) return match[group] ?? ""
  // With two groups, `$12` isn't a group, so it becomes the first group followed by `2`. `$3`
  // stays as written.
  return rest.length === 2 ? substitute(token.slice(0, 2), match, text) + rest[1] : token
}

export const replaceWithText = (text: string, matches: ReadonlyArray<Match>, template: string) => {
  // All matches come from one pattern, so the first tells whether there are named groups. Without
  // them `$<name>` is plain text.
  const tokens = matches[0]?.groups ? /\$(?:[$&`']|\d\d?|<[^>]*>)/g : /\$(?:[$&`']|\d\d?)/g
  const places = collect(template.matchAll(tokens))
  let result = ""
  let position = 0
  for (const match of matches) {
    result += text.slice(position, match.index)
    let copied = 0
    for (const { 0: token, index } of places) {
      // Tested after each token, since a token can copy nearly the whole text again.
      result = limitedText(result + template.slice(copied, index) + substitute(token, match, text))
      copied = index + token.length
    }
    result = limitedText(result + template.slice(copied))
    position = endOf(match)
  }
  return result + text.slice(position)
}

export function* replaceWithCallback(text: string, matches: ReadonlyArray<Match>, call: Callback, name: string): Task {
  let result = ""
  let position = 0
  for (const match of matches) {
    // The `yield` waits for the call's result, so the callbacks run one after another, in the
    // order of the matches.
    const value = yield call([...match, match.index, text, ...(match.groups ? [match.groups] : [])])
    const replacement = coerceToString(boundedData(value, `String.${name} replacer result`))
    result = limitedText(result + text.slice(position, match.index) + replacement)
    position = endOf(match)
  }
  return limitedText(result + text.slice(position))
}
