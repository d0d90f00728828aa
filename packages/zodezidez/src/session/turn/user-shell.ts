// Runs a command line that the user has typed, and puts it into the conversation as a call of the shell tool.
import * as Database from "@zodezidez/core/database"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import * as V1 from "@zodezidez/schema/v1/session"
import { Cause, Context, Effect, Exit, type Latch, Scope, Stream } from "effect"
import { SecureRandom } from "effect/crypto"
import { ChildProcess } from "effect/process"
import { keyOf } from "../../agent/record.ts"
import * as Config from "../../config/config.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as Plugin from "../../plugin/index.ts"
import * as Snapshot from "../../snapshot/index.ts"
import { ToolID } from "../../tool/shell/id.ts"
import * as Output from "../../tool/shell/output.ts"
import { forceKillAfter, showPreview } from "../../tool/shell/run.ts"
import * as Truncate from "../../tool/truncate.ts"
import * as Abandoned from "../abandoned.ts"
import * as MessageV2 from "../message-v2.ts"
import type { ShellInput } from "../prompt-input.ts"
import * as SessionRevert from "../revert.ts"
import * as Session from "../session.ts"
import { withSessionLock } from "../session-lock.ts"
import { answerTo } from "./answer.ts"
import type { Choice } from "./choice.ts"

/**
 * Appended to the stored output itself, so it also reaches the model as part of the tool's result.
 * The leading line breaks set it apart from what the command printed.
 */
const ABORTED = "\n\n<metadata>\nUser aborted the command\n</metadata>"

type Needs =
  AppProcess.Service | Database.Service | FSUtil.Service | Session.Service | Snapshot.Service | Truncate.Service

/**
 * Looks up the services once and returns the function that runs a single command. The scope taken
 * here is that of the caller of make, not of one run, so a process that is slow to die can outlast
 * the run that started it.
 */
export const make = Effect.fnUntraced(function* (choice: Choice) {
  const config = yield* Config.Service
  const plugin = yield* Plugin.Service
  const reverts = yield* SessionRevert.Service
  const sessions = yield* Session.Service
  const scope = yield* Effect.scope
  const services = Context.pick(
    AppProcess.Service,
    Database.Service,
    FSUtil.Service,
    Session.Service,
    Snapshot.Service,
    Truncate.Service,
  )(yield* Effect.context<Needs>())

  // Stores the user message and then an answer with a running call, before any process exists. The
  // cleanup and the settling come first: settle reads the session's messages, and later it would
  // be handed the new running call too.
  const begin = Effect.fnUntraced(function* (input: ShellInput) {
    const { sessionID, messageID, command } = input
    yield* reverts.cleanup(yield* Effect.orDie(sessions.get(sessionID)))
    yield* Abandoned.settle(yield* MessageV2.filterCompactedEffect(sessionID))
    const agent = yield* choice.getAgent(sessionID, input.agent)
    // A model named in the input wins over the agent's own; the session's current one is looked up
    // only when both are absent.
    const { providerID, modelID } = input.model ?? agent.model ?? (yield* choice.currentModel(sessionID))
    const user: V1.User = {
      ...{ id: V1.MessageID.ascending(messageID), sessionID, role: "user", agent: keyOf(agent) },
      model: { providerID, modelID },
      time: { created: Date.now() },
    }
    yield* sessions.addMessage(user, [
      { type: "text", synthetic: true, text: "The following tool was executed by the user" },
    ])
    const call = {
      type: "tool" as const,
      id: V1.PartID.ascending(),
      callID: SecureRandom.ulidUnsafe(),
      tool: ToolID,
      state: { status: "running" as const, input: { command }, time: { start: Date.now() } },
    }
    const { info: answer } = yield* sessions.addMessage(yield* answerTo(user, user.agent), [call])
    // With the ids of its session and message, the call can be passed to updatePart again and
    // again, each time replacing the state of the same part.
    return { answer, call: { ...call, sessionID, messageID: answer.id } }
  })

  /** The child belongs to the scope. It gets its time to end, for which nobody has to wait. */
  const execute = Effect.fnUntraced(function* (
    { command, sessionID }: ShellInput,
    callID: string,
    add: (text: string) => Effect.Effect<void, unknown, Scope.Scope>,
  ) {
    const processes = yield* AppProcess.Service
    const { directory: cwd } = yield* InstanceState.context
    const shell = Shell.preferred((yield* config.get()).shell)
    const { env } = yield* plugin.trigger("shell.env", { cwd, sessionID, callID }, { env: {} })
    // TERM is set after the plugin's variables, so a plugin can't override it. With stdin ignored,
    // a command that reads finds the end of input instead of waiting for someone to type.
    const child = yield* processes.spawn(
      ChildProcess.make(shell, Shell.args(shell, command, cwd, env.PATH ?? childEnvironment().PATH), {
        cwd,
        env: { ...env, TERM: "dumb" },
        extendEnv: true,
        stdin: "ignore",
        forceKillAfter,
      }),
    )
    // Both streams are read to their end before the exit code is awaited. The code's value is
    // dropped: a command ending with 3 is a completed call like one ending with 0.
    yield* Stream.runForEach(Stream.merge(Stream.decodeText(child.stdout), Stream.decodeText(child.stderr)), add)
    yield* child.exitCode
  })

  /** Opens the latch once everything is stored that a cancellation has to complete. */
  return Effect.fn("SessionPrompt.shellImpl")(
    function* (input: ShellInput, ready?: Latch.Latch) {
      // Nothing runs yet. The lock covers only the storing of the messages, not the command, which
      // may take long.
      const begun = withSessionLock(input.sessionID)(begin(input))
      return yield* Effect.uninterruptibleMask((restore) =>
        Effect.gen(function* () {
          // Still uninterruptible, so a cancellation can't leave a user message without its
          // answer. The latch opens on failure too, or whoever waits for it would wait forever.
          const { answer, call } = yield* Effect.ensuring(begun, ready ? ready.open : Effect.void)
          const { state } = call
          const update = (state: V1.ToolState) => sessions.updatePart({ ...call, state })

          const output = yield* Output.make(yield* (yield* Truncate.Service).limits())
          const preview = showPreview(
            { metadata: (shown) => Effect.asVoid(update({ ...state, ...shown })) },
            output.preview,
          )
          // Not a child of the run's own scope: that one is closed before the run returns, and
          // would make the caller wait for the process to die.
          const child = yield* Scope.fork(scope)
          const command = Scope.provide(execute(input, call.callID, output.add), child)
          // Only this part can be interrupted. Its outcome is kept as a value, so the steps below
          // complete the stored call however the command ended.
          const exit = yield* Effect.exit(restore(Effect.scoped(Effect.andThen(preview, command))))
          // Closing ends the process, which may take until the forced kill. It happens in the
          // background, so a cancelled run answers at once.
          yield* Effect.forkIn(Scope.close(child, exit), scope)

          // An interruption that comes with a defect counts as a failure, not as a cancellation.
          const isCancelled = Exit.isFailure(exit) && Cause.hasInterrupts(exit.cause) && !Cause.hasDies(exit.cause)
          const result = yield* output.finish()
          const text = Output.headerOf(result) + result.text + (isCancelled ? ABORTED : "")
          const end = Date.now()
          const info = yield* sessions.updateMessage({ ...answer, time: { ...answer.time, completed: end } })
          const part = yield* update({
            status: "completed",
            input: state.input,
            title: "",
            metadata: { output: text },
            output: text,
            time: { start: state.time.start, end },
          })
          // Other failures are raised only now, after the call was stored as completed, so it
          // doesn't stay running in the conversation. A cancellation returns normally, with the
          // notice in its output.
          if (!isCancelled) yield* exit
          return { info, parts: [part] } satisfies V1.WithParts
        }),
      )
    },
    Effect.scoped,
    Effect.provideContext(services),
    Effect.orDie,
  )
})
