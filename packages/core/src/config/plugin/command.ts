// Lays the configured commands over the built-in ones: those of documents, and those written as Markdown files.
import { Effect, Option, Schema } from "effect"
import * as Config from "../../config.ts"
import * as FSUtil from "../../fs-util.ts"
import { define } from "../../plugin/define.ts"
import * as ConfigCommand from "../command.ts"
import { entryName, readMarkdownFiles, warnSkipped } from "../files.ts"
import { chooseModel } from "./model-choice.ts"

/**
 * Gives an empty option for bad input instead of failing, so one malformed file costs only itself.
 */
const decode = Schema.decodeUnknownOption(ConfigCommand.Info)

/**
 * Reads the Markdown files of one configuration directory into commands. Of two files with the
 * same entry name, the one read later wins.
 */
const loadDirectory = Effect.fnUntraced(function* (fs: FSUtil.Interface, directory: string) {
  const commands = new Map<string, ConfigCommand.Info>()
  for (const { path, document } of yield* readMarkdownFiles(fs, directory, "{command,commands}/**/*.md")) {
    // `template` comes last in the spread, so the body replaces a key of that name in the file's
    // data. A file without a readable document ends in the same warning as an invalid one.
    const command = document && Option.getOrUndefined(decode({ ...document.data, template: document.content.trim() }))
    if (command) commands.set(entryName(directory, path), command)
    else yield* warnSkipped(path, "It describes no valid command")
  }
  return commands
})

export const ConfigCommandPlugin = define({
  id: "config-command",
  effect: Effect.fnUntraced(function* (host) {
    const config = yield* Config.Service
    const fs = yield* FSUtil.Service
    yield* host.command.transform(
      Effect.fnUntraced(function* (draft) {
        for (const entry of yield* config.entries()) {
          // Object entries and a map both iterate as pairs of name and settings, so the loop below
          // serves either.
          const commands =
            entry.type === "document" ? Object.entries(entry.info.commands ?? {}) : yield* loadDirectory(fs, entry.path)
          for (const [name, { model, variant, ...settings }] of commands) {
            draft.update(name, (command) => {
              Object.assign(command, settings)
              // An entry with only a variant keeps the command's earlier model and changes just
              // the variant.
              command.model = chooseModel(command.model, { model, variant })
            })
          }
        }
      }),
    )
  }),
})
