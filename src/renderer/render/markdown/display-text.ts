/** Cleans a model's text of what would only show as gaps. */

const ZERO_WIDTH = /[\u200B-\u200D\uFEFF]/g

export function tidyDisplayText(text: string): string {
  return (
    text
      .replace(ZERO_WIDTH, "")
      // The look-behind tries each run of blanks once, not once from each of its blanks.
      .replace(/(?<![ \t])[ \t]+\n/g, "\n")
      .replace(/\n{3,}/g, "\n\n")
      .trim()
  )
}

export function hasVisibleText(text: string): boolean {
  return /[^\s\u200B-\u200D]/.test(text)
}
