/** Cleans a model's markdown of what would only show as gaps. */

/**
 * A fence, also in a quote or a list, with all up to its end or that of the text; or characters without a width. A joiner
 * between two others belongs to them: emoji, Persian and Hindi are written with it.
 */
const CODE_OR_ZERO_WIDTH =
  /^[ \t>*+\d.)-]*(`{3,}|~{3,})[\s\S]*?(?:\n[ \t>]*\1[`~]*[ \t]*(?!.)|(?![\s\S]))|[\u200B\uFEFF]+|(?<!\S)[\u200C\u200D]+|[\u200C\u200D]+(?!\S)/gm
/** A fence keeps its indentation, because the code inside is measured by it. */
const LEADING_BLANKS = /^\s+(?![\s`~])/

/** Empty when nothing would show. Blank lines and blanks at a line's end stay: markdown drops them, but code needs them. */
export function tidyDisplayText(text: string): string {
  if (!hasVisibleText(text)) return ""
  return text.replace(CODE_OR_ZERO_WIDTH, (found, fence?: string) => (fence ? found : "")).replace(LEADING_BLANKS, "")
}

export function hasVisibleText(text: string): boolean {
  return /[^\s\u200B-\u200D]/.test(text)
}
