/** The text of several blocks as one, for a box of muted markdown. */
import { tidyDisplayText } from "../../render/markdown/display-text.ts"

export function joinTexts(blocks: readonly { text: string }[]): string {
  return tidyDisplayText(blocks.map((block) => block.text).join("\n\n"))
}
