// Slash commands that a configuration directory defines in markdown files.
import * as Command from "@zodezidez/core/v1/config/command"
import { InvalidError } from "@zodezidez/core/v1/config/error"
import { Result, Schema } from "effect"
import * as MarkdownEntries from "./markdown-entries.ts"

const decode = Schema.decodeUnknownResult(Command.Info, { errors: "all" })

/** An invalid file ends the load with an error that names it. */
export const load = async (
  directory: string,
  onBroken?: MarkdownEntries.OnBroken,
): Promise<Record<string, Command.Info>> => {
  const entries = await MarkdownEntries.read(
    directory,
    {
      pattern: "{command,commands}/**/*.md",
      prefixes: ["command/", "commands/"],
      body: "template",
    },
    onBroken,
  )
  return Object.fromEntries(
    entries.map(({ name, data, path }) => {
      const result = decode(data)
      if (Result.isSuccess(result)) return [name, result.success]
      throw new InvalidError({ path, message: result.failure.message }, { cause: result.failure })
    }),
  )
}
