// Runs a slash command: its template becomes a prompt, or a task for a subagent.
import { fileURLToPath } from "node:url"
import * as Shell from "@zodezidez/core/shell"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as Command from "../../command/index.ts"
import * as Config from "../../config/config.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import type * as Image from "../../image/image.ts"
import * as Plugin from "../../plugin/index.ts"
import * as Provider from "../../provider/provider.ts"
import * as Process from "../../util/process.ts"
import type { CommandInput, PartInput, PromptInput } from "../prompt-input.ts"
import { type Choice, notFound } from "./choice.ts"
import { expand, type Piece } from "./command-template.ts"

type Prompt = (input: PromptInput) => Effect.Effect<V1.WithParts, Image.Failure>
type ResolveParts = (template: string, references?: string) => Effect.Effect<ReadonlyArray<PartInput>>

/**
 * Parts without a local file give undefined, which the filter on named parts relies on to let them
 * through.
 */
const localPath = (part: PartInput) =>
  part.type === "file" && part.url.startsWith("file:") ? fileURLToPath(part.url) : undefined

/**
 * The command's own setting wins, even when it is false; the agent's mode decides only where there
 * is none.
 */
const runsAsSubtask = ({ subtask }: Command.Info, { mode }: Agent.Info) => subtask ?? mode === "subagent"

export const make = Effect.fnUntraced(function* (choice: Choice, resolvePromptParts: ResolveParts) {
  const commands = yield* Command.Service
  const config = yield* Config.Service
  const events = yield* EventV2Bridge.Service
  const plugin = yield* Plugin.Service

  /** The standard output of an embedded command, whatever came of it. */
  const runShell = Effect.fnUntraced(function* (command: string) {
    const cwd = yield* InstanceState.directory
    const shell = Shell.preferred((yield* config.get()).shell)
    // Interrupting the effect aborts the signal, which is handed on to the process. With nothrow a
    // failing command still yields its text, so the template is filled in all the same.
    const { text } = yield* Effect.promise((abort) => Process.text([command], { shell, cwd, nothrow: true, abort }))
    return text
  })

  // Embedded commands run at the same time, so none may count on another having finished. The
  // results keep the order of the pieces, whichever ends first.
  const render = (pieces: ReadonlyArray<Piece>) =>
    Effect.map(
      Effect.forEach(pieces, (piece) => ("text" in piece ? Effect.succeed(piece.text) : runShell(piece.shell)), {
        concurrency: "unbounded",
      }),
      (texts) => texts.join("").trim(),
    )

  const find = Effect.fnUntraced(function* ({ sessionID, command: name }: CommandInput) {
    const command = yield* commands.get(name)
    if (command) return command
    const names = (yield* commands.list()).map((each) => each.name)
    return yield* choice.refuse(sessionID, notFound("Command", name, names))
  })

  return Effect.fnUntraced(function* (input: CommandInput, prompt: Prompt) {
    const { sessionID, messageID, variant, arguments: given, parts: attached = [] } = input
    yield* Effect.logInfo("command", { "session.id": sessionID, command: input.command, agent: input.agent })
    const command = yield* find(input)
    const asked = input.model === undefined ? undefined : Provider.parseModel(input.model)

    const template = yield* render(expand(yield* command.prompt, given, command.isLiteral))
    const agent = yield* choice.chooseAgent(sessionID, command.agent ?? input.agent)
    // The agent's model counts only if the command itself names the agent. The order is thus the
    // command's model, that of its named agent, the one asked for, and last the session's current
    // one. A command with agent "plan" and no model uses plan's model even if the input asks for
    // another.
    const own = command.model === undefined ? command.agent && agent.model : Provider.parseModel(command.model)
    const { providerID, modelID } = own || (asked ?? (yield* choice.currentModel(sessionID)))
    const model = { providerID, modelID }
    // Called only for its refusal: an unknown model ends the command before a prompt is stored.
    yield* choice.getModel(model, sessionID)

    // Of a text that others have written, only the user's own words may name files.
    const named = yield* resolvePromptParts(template, command.isLiteral ? given : template)
    const isSubtask = runsAsSubtask(command, agent)
    // A file that is both named in the template and attached goes in once, as the attached part.
    const paths = new Set(attached.map(localPath))
    const parts: Array<PartInput> = isSubtask
      ? [
          {
            type: "subtask",
            agent: Agent.keyOf(agent),
            description: command.description ?? "",
            command: command.name,
            model,
            prompt: template,
          },
        ]
      : [...named.filter((part) => !localPath(part) || !paths.has(localPath(part))), ...attached]
    // Plugins get the same array that goes into the prompt below, so this has to come before it.
    yield* plugin.trigger("command.execute.before", { command: input.command, sessionID, arguments: given }, { parts })

    // A subtask's message carries the agent and model of the chat that asks, while the part inside
    // it holds those that do the work. Otherwise both are the same.
    const caller = isSubtask
      ? {
          agent: input.agent ?? Agent.keyOf(yield* choice.chooseAgent(sessionID, undefined)),
          model: asked ?? (yield* choice.currentModel(sessionID)),
        }
      : { agent: Agent.keyOf(agent), model }
    const message = yield* prompt({ sessionID, messageID, variant, parts, ...caller })
    const executed = { name: input.command, sessionID, arguments: given, messageID: message.info.id }
    yield* events.publish(Command.Event.Executed, executed)
    return message
  })
})
