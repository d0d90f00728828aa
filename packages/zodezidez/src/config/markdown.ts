// Markdown files that hold settings and a prompt, and the references inside prompts and command templates.
import { readFile } from "node:fs/promises"
import * as Markdown from "@zodezidez/core/config/markdown"
import { FrontmatterError } from "@zodezidez/core/v1/config/error"

export { sanitize as fallbackSanitization } from "@zodezidez/core/config/markdown"

/** `@path`: not inside a word or after a backtick, and without the full stop that ends a sentence. */
export const FILE_REGEX = /(?<![\w`])@(\.?[^\s`,.]*(?:\.[^\s`,.]+)*)/g

/** A command between backticks after an exclamation mark. */
export const SHELL_REGEX = /!`([^`]+)`/g

export const files = (template: string) => Array.from(template.matchAll(FILE_REGEX))
export const shell = (template: string) => Array.from(template.matchAll(SHELL_REGEX))

export const parse = async (path: string): Promise<Markdown.Document> => {
  const text = await readFile(path, "utf8")
  try {
    return Markdown.parse(text)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    throw new FrontmatterError({ path, message: `${path}: Failed to parse YAML frontmatter: ${reason}` }, { cause })
  }
}
