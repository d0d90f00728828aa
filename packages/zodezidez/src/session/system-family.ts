// The prompts that open a conversation for agents without one of their own: one for each family of models.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { Model } from "../provider/record.ts"

const read = (name: string) => readFileSync(join(import.meta.dirname, "prompt", `${name}.txt`), "utf8")

const families = {
  anthropic: read("anthropic"),
  default: read("default"),
  beast: read("beast"),
  gemini: read("gemini"),
  gpt: read("gpt"),
  kimi: read("kimi"),
  meta: read("meta"),
  codex: read("codex"),
  trinity: read("trinity"),
}

/** The family that a model's name in requests tells. Makers keep to one spelling; of the last two, resellers don't. */
export const family = (id: string): keyof typeof families => {
  if (id.includes("muse-spark")) return "meta"
  if (["gpt-4", "o1", "o3"].some((name) => id.includes(name))) return "beast"
  if (id.includes("gpt")) return id.includes("codex") ? "codex" : "gpt"
  if (id.includes("gemini-")) return "gemini"
  if (id.includes("claude")) return "anthropic"
  if (/trinity/i.test(id)) return "trinity"
  return /kimi/i.test(id) ? "kimi" : "default"
}

export const provider = ({ api }: Pick<Model, "api">): ReadonlyArray<string> => [families[family(api.id)]]
