// The shell tool: runs one command line in the user's shell, once everything in it is permitted.
import { relative } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { Context, Effect } from "effect"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Plugin from "../plugin/index.ts"
import * as ShellID from "./shell/id.ts"
import * as ShellPrompt from "./shell/prompt.ts"
import { resolvePath } from "./shell/resolve-path.ts"
import { run } from "./shell/run.ts"
import * as Scan from "./shell/scan.ts"
import * as Tool from "./tool.ts"
import * as Truncate from "./truncate.ts"

/**
 * Two minutes in milliseconds, used when the flags set no default.
 */
const defaultTimeout = 2 * 60 * 1000

/**
 * Works in three stages: the outer effect takes the services, the one it returns picks the shell
 * and renders the prompt at each initialisation, and `execute` runs once per command.
 */
export const ShellTool = Tool.define(
  ShellID.ToolID,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const plugin = yield* Plugin.Service
    const truncate = yield* Truncate.Service
    const { bashDefaultTimeoutMs = defaultTimeout } = yield* RuntimeFlags.Service
    // Provided to `execute` below, so that running a command does not require these services from
    // its caller.
    const services = Context.pick(
      AppProcess.Service,
      FSUtil.Service,
      Truncate.Service,
    )(yield* Effect.context<AppProcess.Service | FSUtil.Service | Truncate.Service>())

    /** The environment of a command: the user's own, with what plugins add for it. */
    const shellEnv = Effect.fn("ShellTool.shellEnv")(function* (context: Tool.ToolContext, cwd: string) {
      const { sessionID, callID } = context
      // callID is left out entirely when there is none.
      const { env } = yield* plugin.trigger("shell.env", { cwd, sessionID, ...(callID && { callID }) }, { env: {} })
      // The plugins' variables come last and replace inherited ones of the same name.
      return { ...childEnvironment(), ...env }
    })

    return Effect.fnUntraced(function* () {
      // Chosen at initialisation, so the shell that the prompt describes is the one that `execute`
      // starts.
      const shell = Shell.acceptable((yield* config.get()).shell)
      yield* Effect.logInfo("shell tool using shell", { shell })
      const prompt = ShellPrompt.render({
        shell: Shell.name(shell),
        platform: process.platform,
        timeout: bashDefaultTimeoutMs,
        ...(yield* truncate.limits()),
      })
      return {
        ...prompt,
        execute: Effect.fnUntraced(function* (
          { command, workdir, timeout = bashDefaultTimeoutMs }: typeof ShellPrompt.Parameters.Type,
          context: Tool.ToolContext,
        ) {
          // Read at each call, since the instance supplies the default folder and the base for a
          // relative workdir.
          const instance = yield* InstanceState.context
          const cwd =
            workdir === undefined ? instance.directory : yield* resolvePath(workdir, instance.directory, shell)
          // Before the scan, which asks for assignments to the variables that the command inherits.
          const env = yield* shellEnv(context, cwd)
          const scan = yield* Scan.collect(command, cwd, shell, instance, env)
          // A refusal fails here, so `run` is not reached. The folder is given relative to the
          // instance, for example "src", and as an empty string for the instance's own directory.
          yield* Scan.ask(context, scan, command, relative(instance.directory, cwd))
          return yield* run({ shell, command, cwd, env, timeout }, context)
        }, Effect.provideContext(services)),
      }
    })
  }),
)
