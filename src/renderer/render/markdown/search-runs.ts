/** Cuts a text at the matches of the chat's search, whatever their letter case. */

export interface SearchRun {
  text: string
  match: boolean
}

export function searchRuns(text: string, query: string): SearchRun[] {
  const needle = lowerCase(query.trim())
  if (!needle) return [{ text, match: false }]
  const haystack = lowerCase(text)
  const runs: SearchRun[] = []
  let position = 0
  for (let found = haystack.indexOf(needle); found >= 0; found = haystack.indexOf(needle, position)) {
    if (found > position) runs.push({ text: text.slice(position, found), match: false })
    position = found + needle.length
    runs.push({ text: text.slice(found, position), match: true })
  }
  if (position < text.length || runs.length === 0) runs.push({ text: text.slice(position), match: false })
  return runs
}

/** "İ" is the one letter that grows in lower case, which would shift every later mark. */
const lowerCase = (text: string) => text.replaceAll("İ", "i").toLocaleLowerCase()
