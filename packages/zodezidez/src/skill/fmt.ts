// The list of skills as a model reads it.
import { escapeHtml } from "@zodezidez/core/util/escape-html"
import type { Info } from "./record.ts"

/** A skill that doesn't say what it is for can't be chosen, so it is left out. */
export const fmt = (skills: ReadonlyArray<Info>, { verbose }: { readonly verbose: boolean }) => {
  const described = skills.filter(({ description }) => description).sort((a, b) => a.name.localeCompare(b.name))
  if (described.length === 0) return "No skills are currently available."
  if (!verbose) {
    return ["## Available Skills", ...described.map((skill) => `- **${skill.name}**: ${skill.description}`)].join("\n")
  }
  const entries = described.flatMap(({ name, description, location }) => [
    "  <skill>",
    `    <name>${name}</name>`,
    `    <description>${description}</description>`,
    `    <location>${escapeHtml(location)}</location>`,
    "  </skill>",
  ])
  return ["<available_skills>", ...entries, "</available_skills>"].join("\n")
}
