// The prompts of the agents that have one of their own, and of the model that drafts new agents.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { PROMPT_COMPACTION, PROMPT_SUMMARY, PROMPT_TITLE } from "@zodezidez/core/plugin/agent/prompts"

const read = (path: string) => readFileSync(join(import.meta.dirname, path), "utf8")

export const prompts = {
  explore: read("prompt/explore.txt"),
  compaction: PROMPT_COMPACTION,
  title: PROMPT_TITLE,
  summary: PROMPT_SUMMARY,
  generate: read("generate.txt"),
}
