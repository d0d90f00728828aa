// The pattern rule of permissions and policies: "*" stands for any run of characters, "?" for one, everything else for
// itself. "/" and "\" are the same character, so a pattern holds on every system.

const spelling = (text: string, platform: NodeJS.Platform) => {
  const slashed = text.replaceAll("\\", "/")
  return platform === "win32" ? slashed.toLowerCase() : slashed
}

/** Whether the whole input fits the pattern. A pattern that ends in " *" also fits the input without that tail. */
export const match = (input: string, pattern: string, platform: NodeJS.Platform = process.platform) => {
  const text = spelling(input, platform)
  const rule = spelling(pattern, platform)
  return matches(text, rule) || (rule.endsWith(" *") && matches(text, rule.slice(0, -2)))
}

/**
 * Walks both texts side by side. Where they part, the latest star takes one character more; earlier stars never need
 * another try, so hostile patterns cost no more than long ones.
 */
const matches = (text: string, pattern: string) => {
  let at = 0
  let next = 0
  let star = -1
  let starEnd = 0
  while (at < text.length) {
    if (pattern[next] === "*") {
      star = next++
      starEnd = at
    } else if (next < pattern.length && (pattern[next] === "?" || pattern[next] === text[at])) {
      next++
      at++
    } else if (star >= 0) {
      next = star + 1
      at = ++starEnd
    } else {
      return false
    }
  }
  while (pattern[next] === "*") next++
  return next === pattern.length
}
