// Counts the lines of a text without splitting it: a tool's output may be many megabytes long.

/** A text that ends with a line feed has an empty last line. */
export const countLines = (text: string) => {
  let count = 1
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) count++
  return count
}
