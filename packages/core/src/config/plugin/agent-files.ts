// Agents written as Markdown files: the settings at the head, in the form of either generation, and the prompt below.
import { Effect, Option, Schema } from "effect"
import type * as Config from "../../config.ts"
import type * as FSUtil from "../../fs-util.ts"
import * as AgentV1 from "../../v1/config/agent.ts"
import { migrateAgent } from "../../v1/config/migrate.ts"
import * as ConfigAgent from "../agent.ts"
import { entryName, readMarkdownFiles, warnSkipped } from "../files.ts"
import type * as Markdown from "../markdown.ts"

/**
 * Agents may lie in nested folders, modes only directly in theirs. A name found in both gives two
 * documents, the mode's last.
 */
const legacySources = [
  { pattern: "{agent,agents}/**/*.md", primary: false },
  { pattern: "{mode,modes}/*.md", primary: true },
]

/**
 * Taken from the schema, so a key added there is recognised here as well.
 */
const agentKeys = Object.keys(ConfigAgent.Info.fields)

const decodeAgent = Schema.decodeUnknownOption(ConfigAgent.Info)
const decodeV1 = Schema.decodeUnknownOption(AgentV1.Info)

/**
 * A single key outside the current form sends the whole file through the older schema and its
 * migration, and the result must fit the current one too. Without settings the current form
 * applies. The text below replaces a `system` or `prompt` among the settings, because it is spread
 * last.
 */
const decode = (name: string, { data, content }: Markdown.Document) =>
  Option.getOrUndefined(
    Object.keys(data).every((key) => agentKeys.includes(key))
      ? decodeAgent({ ...data, system: content.trim() })
      : Option.flatMap(decodeV1({ name, ...data, prompt: content.trim() }), (agent) =>
          decodeAgent(migrateAgent(agent)),
        ),
  )

/** Each agent file of a configuration directory, as a document with that one agent. */
export const discover = Effect.fnUntraced(function* (fs: FSUtil.Interface, directory: string) {
  const documents: Array<Config.Document> = []
  for (const { pattern, primary } of legacySources) {
    for (const { path, text, document } of yield* readMarkdownFiles(fs, directory, pattern)) {
      // Without this, an empty file would become an agent with an empty prompt, as missing
      // settings are valid.
      if (text === "") continue
      const name = entryName(directory, path)
      const agent = document && decode(name, document)
      if (!agent) yield* warnSkipped(path, "It describes no valid agent")
      else
        documents.push({
          type: "document",
          path,
          info: { agents: { [name]: primary ? { ...agent, mode: "primary" } : agent } },
        })
    }
  }
  return documents
})
