// Answers what users ask a session: a prompt is stored, and the session's work goes on until it has its answer. There is
// one piece of work at a time for each session, which all who wait for an answer share.
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as AppProcess from "@zodezidez/core/process"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Context, Effect, Latch, Layer } from "effect"
import * as Agent from "../agent/agent.ts"
import * as Command from "../command/index.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Image from "../image/image.ts"
import * as LSP from "../lsp/lsp.ts"
import * as MCP from "../mcp/index.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import * as Provider from "../provider/provider.ts"
import * as Snapshot from "../snapshot/index.ts"
import type { PromptOps } from "../tool/prompt-ops.ts"
import * as ToolRegistry from "../tool/registry.ts"
import * as Truncate from "../tool/truncate.ts"
import * as SessionCompaction from "./compaction.ts"
import * as Instruction from "./instruction.ts"
import * as LLM from "./llm.ts"
import * as MessageV2 from "./message-v2.ts"
import * as SessionProcessor from "./processor.ts"
import type { CommandInput, LoopInput, PartInput, PromptInput, ShellInput } from "./prompt-input.ts"
import * as SessionRevert from "./revert.ts"
import * as SessionRunState from "./run-state.ts"
import type { SessionBusyError } from "./schema.ts"
import * as Session from "./session.ts"
import { withSessionLock } from "./session-lock.ts"
import * as SessionStatus from "./status.ts"
import * as SessionSummary from "./summary.ts"
import * as SystemPrompt from "./system.ts"
import * as SessionTools from "./tools.ts"
import * as Choice from "./turn/choice.ts"
import * as CommandRun from "./turn/command.ts"
import * as Work from "./turn/loop.ts"
import * as TemplateParts from "./turn/template-parts.ts"
import * as UserMessage from "./turn/user-message.ts"
import * as UserShell from "./turn/user-shell.ts"

export * from "./prompt-input.ts"

/** A session, an agent, a model or a command that is not there is a defect, of which clients are told. */
export interface Interface {
  /** Stores the prompt and gives the session's last answer, once everything that was asked has one. */
  readonly prompt: (input: PromptInput) => Effect.Effect<V1.WithParts, Image.Failure>
  /** Goes on with whatever has no answer yet, and gives the last one. `isStopped` is that of the run states. */
  readonly loop: (input: LoopInput, isStopped: Effect.Effect<boolean>) => Effect.Effect<V1.WithParts>
  /**
   * Stops the session's work and that of its subagents. Who waits gets the answer as far as it came. `run` names work that
   * may still be on its way.
   */
  readonly cancel: (sessionID: SessionID, run?: string) => Effect.Effect<void>
  /** Runs a command line of the user, which ends with its caller. */
  readonly shell: (input: ShellInput) => Effect.Effect<V1.WithParts, SessionBusyError>
  /** Runs a slash command. */
  readonly command: (input: CommandInput) => Effect.Effect<V1.WithParts, Image.Failure>
  /** A text with the files and agents that it names. */
  readonly resolvePromptParts: (template: string) => Effect.Effect<ReadonlyArray<PartInput>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionPrompt") {}

const make = Effect.gen(function* () {
  const reverts = yield* SessionRevert.Service
  const runs = yield* SessionRunState.Service
  const sessions = yield* Session.Service
  const choice = yield* Choice.make
  const messages = yield* UserMessage.make(choice)
  const { resolve: resolvePromptParts } = yield* TemplateParts.make

  /** What tools get to run a subagent with. Its prompts are written by a model. */
  const ops = (): PromptOps => ({
    cancel,
    resolvePromptParts: (text) => resolvePromptParts(text),
    prompt: (input) => Effect.orDie(submit(input, { isFromModel: true })),
  })
  const work = yield* Work.make(choice, ops)

  const cancel = Effect.fn("SessionPrompt.cancel")(function* (sessionID: SessionID, run?: string) {
    yield* Effect.logInfo("cancel", { "session.id": sessionID })
    yield* runs.cancel(sessionID, run)
  })

  const loop = Effect.fn("SessionPrompt.loop")(function* ({ sessionID }: LoopInput, isStopped: Effect.Effect<boolean>) {
    const last = work.lastAssistant(sessionID)
    if (!(yield* isStopped)) return yield* runs.ensureRunning(sessionID, last, work.run(sessionID))
    // No loop, which a later prompt could join and end with: that one waits for its turn.
    const end = Effect.andThen(work.tellOfStop(sessionID), last)
    return yield* Effect.catch(runs.startShell(sessionID, last, end), () => last)
  })

  /** What the session shows as its own follows its latest prompt. */
  const follow = Effect.fnUntraced(function* (session: Session.Info, { agent, model, time }: V1.User) {
    const { providerID, modelID, variant = "default" } = model
    const { id, providerID: provider, variant: current = "default" } = session.model ?? {}
    const isSame = session.agent === agent && provider === providerID && id === modelID && current === variant
    if (isSame) return
    const chosen = { id: modelID, providerID, variant }
    yield* sessions.setAgentModel({ sessionID: session.id, agent, model: chosen, time: time.created })
  })

  const database = yield* Database.Service
  /** A client that did not hear of its prompt may send it again. */
  const findStored = ({ sessionID, messageID }: PromptInput) =>
    messageID === undefined
      ? Effect.undefined
      : MessageV2.get({ sessionID, messageID }).pipe(
          Effect.catchTag("NotFoundError", () => Effect.undefined),
          Effect.provideService(Database.Service, database),
        )

  const store = Effect.fnUntraced(function* (input: PromptInput, { info, parts }: UserMessage.Draft) {
    const { sessionID, tools = {} } = input
    // Whatever happened while the parts were read counts.
    const session = yield* Effect.orDie(sessions.get(sessionID))
    yield* reverts.cleanup(session)
    const known = yield* findStored(input)
    if (known) return known
    yield* follow(session, info)
    const stored = yield* sessions.addMessage(info, parts)
    yield* sessions.touch(sessionID)
    const permission = Object.entries(tools).map(([permission, isAllowed]) => ({
      permission,
      action: isAllowed ? ("allow" as const) : ("deny" as const),
      pattern: "*",
    }))
    if (permission.length > 0) yield* sessions.setPermission({ sessionID, permission })
    return stored
  }, Effect.uninterruptible)

  const submit = Effect.fn("SessionPrompt.prompt")(function* (
    input: PromptInput,
    origin: UserMessage.Origin,
    stopCheck?: Effect.Effect<boolean>,
  ) {
    const { sessionID, noReply } = input
    const isStopped = stopCheck ?? (yield* runs.watchStops(sessionID))
    yield* Effect.orDie(sessions.get(sessionID))
    const draft = yield* messages.create(input, origin)
    const stored = yield* withSessionLock(sessionID)(store(input, draft))
    return noReply ? stored : yield* loop({ sessionID }, isStopped)
  })
  const prompt: Interface["prompt"] = (input) => submit(input, { isFromModel: false })

  const runShell = yield* UserShell.make(choice)
  const runCommand = yield* CommandRun.make(choice, resolvePromptParts)

  return Service.of({
    prompt,
    loop,
    cancel,
    shell: Effect.fn("SessionPrompt.shell")(function* (input) {
      const { sessionID } = input
      const ready = Latch.makeUnsafe()
      return yield* runs.startShell(sessionID, work.lastAssistant(sessionID), runShell(input, ready), ready)
    }),
    command: Effect.fn("SessionPrompt.command")(function* (input) {
      const isStopped = yield* runs.watchStops(input.sessionID)
      return yield* runCommand(input, (prompt) => submit(prompt, { isFromModel: false }, isStopped))
    }),
    resolvePromptParts: (template) => resolvePromptParts(template),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Agent.node,
    AppProcess.node,
    Command.node,
    Config.node,
    Database.node,
    EventV2Bridge.node,
    FSUtil.node,
    Global.node,
    Image.node,
    Instruction.node,
    LLM.node,
    LSP.node,
    MCP.node,
    Permission.node,
    Plugin.node,
    Provider.node,
    RuntimeFlags.node,
    Session.node,
    SessionCompaction.node,
    SessionProcessor.node,
    SessionRevert.node,
    SessionRunState.node,
    SessionStatus.node,
    SessionSummary.node,
    SessionTools.node,
    Snapshot.node,
    SystemPrompt.node,
    ToolRegistry.node,
    Truncate.node,
  ],
})
export const use = serviceUse(Service)
