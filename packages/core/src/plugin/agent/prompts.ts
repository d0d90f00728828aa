// The prompts of the agents that work behind the scenes. Both engines use them.
import { readFileSync } from "node:fs"
import { join } from "node:path"

const read = (name: string) => readFileSync(join(import.meta.dirname, `${name}.txt`), "utf8")

export const PROMPT_COMPACTION = read("compaction")
export const PROMPT_TITLE = read("title")
export const PROMPT_SUMMARY = read("summary")
/** For the second generation only, whose explorer has no shell. */
export const PROMPT_EXPLORE = read("explore")
