// The tool that runs one shell command. Permission is asked for the whole text of the command, and its output is given
// when it has ended.
import { join } from "node:path"
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Effect, Option, Schema } from "effect"
import { ChildProcess } from "effect/process"
import * as Config from "../../config.ts"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FSUtil from "../../fs-util.ts"
import * as LocationMutation from "../../location-mutation.ts"
import * as Permission from "../../permission.ts"
import * as AppProcess from "../../process.ts"
import { awakeFor } from "../../util/awake.ts"
import { isOneCommand } from "../../util/one-command.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import { externalCommandDirectories } from "./command-paths.ts"

export const DEFAULT_TIMEOUT_MS = 2 * 60 * 1000
export const MAX_TIMEOUT_MS = 10 * 60 * 1000
/**
 * The limit holds for stdout and stderr together, because the command is run with combined output.
 */
export const MAX_CAPTURE_BYTES = 1024 * 1024

const description = `Execute one shell command string with the host user's filesystem, process, and network authority. The active Location is the default working directory, and relative workdir values resolve from it. An external workdir needs external_directory approval; warnings about paths in the command's arguments are best-effort and advisory only. Timeout values are milliseconds (default: ${DEFAULT_TIMEOUT_MS}; maximum: ${MAX_TIMEOUT_MS}). The configured shell is used when set, else /bin/sh on POSIX systems and COMSPEC or cmd.exe on Windows.`

const Input = Schema.Struct({
  command: Schema.String.annotate({ description: "Shell command string to execute" }),
  workdir: optional(
    Schema.String.annotate({
      description: "Working directory. Defaults to the active Location; relative paths resolve from that Location.",
    }),
  ),
  timeout: optional(
    PositiveInt.check(Schema.isLessThanOrEqualTo(MAX_TIMEOUT_MS)).annotate({
      description: `Timeout in milliseconds. Defaults to ${DEFAULT_TIMEOUT_MS} and may not exceed ${MAX_TIMEOUT_MS}.`,
    }),
  ),
})

/**
 * Either exit or timeout is set: a command that ended has an exit code, and one that ran out of
 * time has none.
 */
const StructuredOutput = Schema.Struct({
  exit: optional(Schema.Finite),
  truncated: Schema.Boolean,
  timeout: optional(Schema.Boolean),
})

/**
 * The text and the warnings are for the model only; toStructuredOutput leaves them out of what is
 * kept.
 */
const Output = Schema.Struct({
  ...StructuredOutput.fields,
  output: Schema.String,
  warnings: optional(Schema.Array(Schema.String)),
})
type Output = typeof Output.Type

export const defaultShell = (platform = process.platform) =>
  platform === "win32" ? (process.env.COMSPEC ?? "cmd.exe") : "/bin/sh"

/** What may be the commands of a line. It knows no quotes, so some of these are only text. */
const commandsIn = (line: string) =>
  line
    .split(/[\n;&|(){}`]+/)
    .map((part) => part.trim().replace(/^(?:(?:if|then|elif|else|while|until|do|time|!)\s+)+/, ""))

const warning = (directory: string) =>
  `Command argument references external directory ${join(directory, "*").replaceAll("\\", "/")}. Bash runs with host-user filesystem, process, and network authority; this scan is advisory only.`

/**
 * The empty entry puts a blank line between the warnings and the last line. An exit code is
 * printed only without a timeout, the one case in which it would be undefined.
 */
const status = ({ exit, timeout, warnings }: Output) =>
  [
    ...(warnings ? ["Warnings:", ...warnings.map((each) => `- ${each}`), ""] : []),
    timeout ? "Command timed out before completion." : `Command exited with code ${exit}.`,
  ].join("\n")

/**
 * A command that printed nothing still gives a text, "(no output)", and the notice about cut
 * output is added behind the text, not put in its place.
 */
const ended = ({ exitCode, output, outputTruncated: truncated = false }: AppProcess.RunResult): Output => {
  const notice = truncated ? "\n\n[output capture truncated at the in-memory safety limit]" : ""
  return { exit: exitCode, truncated, output: (output?.toString() || "(no output)") + notice }
}

/**
 * What the command had printed before its time ran out is not part of this result.
 */
const timedOut = (timeout: number): Output => ({
  output: `Command exceeded timeout of ${timeout} ms. Retry with a larger timeout if the command is expected to take longer.`,
  truncated: false,
  timeout: true,
})

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const paths = yield* LocationMutation.Service
  const processes = yield* AppProcess.Service
  const config = yield* Config.Service
  const approval = yield* Approval.make

  // The order matters. The directory is resolved first, because both the requests and the scan of
  // the arguments need its canonical path; then come the permission for an outside directory and
  // the one for the command; only after these are the directory checked and the process started.
  const run = Effect.fnUntraced(function* (input: typeof Input.Type, context: Tool.Context) {
    const { command, workdir = ".", timeout = DEFAULT_TIMEOUT_MS } = input
    const place = yield* paths.resolve({ path: workdir, kind: "directory" })
    const cwd = place.canonical
    yield* approval.reach(context, [place])
    const warnings = (yield* externalCommandDirectories(command, cwd)).map(warning)
    // The blank keeps a rule for the first command, such as "git *", from allowing those that may come after it. Quotes
    // begin none.
    const line = command.trim()
    // For "git status; ls" the resources are "git status; ls" and the same with a blank in front.
    // The pattern "git *" matches the first but not the second, so that rule alone doesn't allow
    // the line. A plain "git status" has just the first form.
    const resources = isOneCommand(line.replace(/["']/g, "")) ? [line] : [line, ` ${line}`]
    // What is saved is a pattern, and would allow more than was asked for.
    const save = /[*?]/.test(command) ? {} : { save: resources }
    // The parts let a rule reach a command in the middle of the line: "if true; then touch a; fi"
    // gives "true", "touch a" and "fi", so a rule against "touch *" applies.
    yield* approval.ask(context, { action: "bash", resources, parts: commandsIn(line), ...save })
    // A directory that doesn't exist is reported only after the permissions were given, and before
    // a process is started.
    if (!(yield* fs.isDir(cwd))) return yield* Effect.fail(new Error(`Not a directory: ${cwd}`))

    const shell = Config.latest(yield* config.entries(), "shell") ?? defaultShell()
    // The command goes to the shell as one string, with no separate arguments. Without input, a
    // program that reads stdin meets its end instead of waiting until the time limit. One that
    // doesn't stop when told to is killed after 3 seconds.
    const child = ChildProcess.make(command, [], { cwd, shell, stdin: "ignore", forceKillAfter: "3 seconds" })
    const running = processes.run(child, { combineOutput: true, maxOutputBytes: MAX_CAPTURE_BYTES })
    // The first side to finish decides, even if it fails, and the other is interrupted, which is
    // how the process is stopped when time runs out. Some holds the result of the command, and
    // None means that the limit came first.
    const result = yield* context.changes.running(() =>
      Effect.raceFirst(Effect.asSome(running), Effect.as(awakeFor(timeout), Option.none())),
    )
    const output = Option.isSome(result) ? ended(result.value) : timedOut(timeout)
    // The key is left out if there are no warnings, because status would print the heading even
    // for an empty list.
    return warnings.length > 0 ? { ...output, warnings } : output
  })

  return Tool.make({
    description,
    input: Input,
    output: Output,
    structured: StructuredOutput,
    toStructuredOutput: ({ output: { exit, truncated, timeout } }) => ({ exit, truncated, timeout }),
    // These are two separate texts: first the output alone, then the warnings with the exit code
    // or the timeout.
    toModelOutput: ({ output }) => [...Tool.text(output.output), ...Tool.text(status(output))],
    reportsWrites: true,
    // The message names the command as it was given, not the trimmed line that permission was
    // asked for.
    execute: (input, context) => run(input, context).pipe(Tool.orFail(`Unable to execute command: ${input.command}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/bash",
  layer: Tools.registered("bash", make),
  deps: [Tools.node, LocationMutation.node, FSUtil.node, AppProcess.node, Config.node, Permission.node],
})
