// Agents that a configuration directory defines in markdown files.
import * as Agent from "@zodezidez/core/v1/config/agent"
import { Option, Schema } from "effect"
import * as MarkdownEntries from "./markdown-entries.ts"
import * as Parse from "./parse.ts"

export type Agents = Record<string, Agent.Info>

/** An invalid file ends the load with an error that names it. */
export const load = async (directory: string, onBroken?: MarkdownEntries.OnBroken): Promise<Agents> => {
  const entries = await MarkdownEntries.read(
    directory,
    {
      pattern: "{agent,agents}/**/*.md",
      prefixes: ["agent/", "agents/"],
      body: "prompt",
    },
    onBroken,
  )
  return Object.fromEntries(entries.map(({ name, data, path }) => [name, Parse.schema(Agent.Info, data, path)]))
}

/** The older form of primary agents. An invalid file is left out. */
export const loadMode = async (directory: string, onBroken?: MarkdownEntries.OnBroken): Promise<Agents> => {
  const entries = await MarkdownEntries.read(
    directory,
    {
      pattern: "{mode,modes}/*.md",
      prefixes: ["mode/", "modes/"],
      body: "prompt",
    },
    onBroken,
  )
  return Object.fromEntries(
    entries.flatMap(({ name, data, path }) =>
      Option.match(decode(data), {
        onNone: () => {
          onBroken?.(path)
          return []
        },
        onSome: (agent) => [[name, { ...agent, mode: "primary" as const }]],
      }),
    ),
  )
}

const decode = Schema.decodeUnknownOption(Agent.Info)
