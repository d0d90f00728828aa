// The prompts of the agents that have one of their own, and of the model that drafts new agents.
import { readFileSync } from "node:fs"
import { join } from "node:path"

const read = (path: string) => readFileSync(join(import.meta.dirname, path), "utf8")

export const prompts = {
  explore: read("prompt/explore.txt"),
  compaction: read("prompt/compaction.txt"),
  title: read("prompt/title.txt"),
  summary: read("prompt/summary.txt"),
  generate: read("generate.txt"),
}
