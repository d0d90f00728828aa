// The contract of the tools that the model can call: what a tool declares, what a call of it is given, and what every
// call goes through. Arguments are checked before the tool runs, and output too long for the model is shortened after.
import * as AppProcess from "@zodezidez/core/process"
import type { Reports } from "@zodezidez/core/snapshot/step-changes"
import type { Turn } from "@zodezidez/core/tool/file-turns"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as PermissionV1 from "@zodezidez/schema/v1/permission"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { Effect, type JsonSchema, Schema } from "effect"
import * as Agent from "../agent/agent.ts"
import type { Lasting } from "../permission/answers.ts"
import type * as Provider from "../provider/provider.ts"
import type { PromptOps } from "./prompt-ops.ts"
import * as Truncate from "./truncate.ts"

export type Metadata = Readonly<Record<string, any>>

export interface PermissionRequest
  extends Pick<PermissionV1.Request, "permission" | "patterns" | "always" | "metadata"> {
  /** It takes what a command takes as well, and the user is asked each time. */
  readonly asCommand?: boolean
  /** Those of the patterns where nothing is changed. */
  readonly reads?: ReadonlyArray<string>
  readonly lasting?: Lasting
}

/** What a call is given. Tools only read it. */
export interface ToolContext {
  readonly sessionID: SessionID
  /** The assistant message that the call belongs to. */
  readonly messageID: SessionV1.MessageID
  /** The model's name for this call. */
  readonly callID?: string | undefined
  /** The key of the calling agent. */
  readonly agent: string
  /** Fires when the call is no longer wanted. What the call asks the user ends then; nothing else does by itself. */
  readonly abort: AbortSignal
  /** The history as the model sees it in this step. */
  readonly messages: ReadonlyArray<SessionV1.WithParts>
  readonly extra?:
    | {
        /** The model of the step. */
        readonly model?: Provider.Model | undefined
        /** The user named the subagent, so nobody needs to be asked whether it may run. */
        readonly bypassAgentCheck?: boolean | undefined
        /** The user attached the file, so nobody needs to be asked whether it may be read. */
        readonly bypassCwdCheck?: boolean | undefined
        /** How a subagent is run. */
        readonly promptOps?: PromptOps | undefined
      }
    | undefined
  /** Shows a title and metadata on the call while it runs. */
  readonly metadata: (update: { readonly title?: string; readonly metadata?: Metadata }) => Effect.Effect<void>
  /** Where the call tells what it changes, so that a revert takes that back and nothing else. */
  readonly changes: Reports
  /** Its turn among the calls of the same answer. Given to the tools that `changesFiles`. */
  readonly turn?: Turn | undefined
  /** Asks the user, unless a rule decides. Fails when the answer is no. An abort withdraws it and interrupts the call. */
  readonly ask: (request: PermissionRequest) => Effect.Effect<void, Error>
}

/** A file that the model gets to see, as a `data:` address. */
export type Attachment = Pick<SessionV1.FilePart, "type" | "mime" | "url" | "filename">

export interface ToolExecuteResult {
  /** A short label of the call for the user. */
  readonly title: string
  /** For the model. */
  readonly output: string
  /** For the user interface. With a `truncated` of its own, true or false, a tool says that it did the shortening. */
  readonly metadata: Metadata
  readonly attachments?: ReadonlyArray<Attachment> | undefined
}

type Parameters = Schema.ConstraintDecoder<unknown>

/** What the author of a tool writes. */
export interface ToolDeclaration<P extends Parameters> {
  /** For the model. */
  readonly description: string
  readonly parameters: P
  /** Shown to the model in place of the one that is made from `parameters`. */
  readonly jsonSchema?: JsonSchema.JsonSchema | undefined
  /** A call changes certain files, and waits for earlier calls that change the same ones. */
  readonly changesFiles?: boolean
  readonly execute: (args: P["Type"], context: ToolContext) => Effect.Effect<ToolExecuteResult, Error>
  /** Words for the model on why its arguments were refused. */
  readonly formatValidationError?: ((error: Schema.SchemaError) => string) | undefined
}

/** A tool that stands ready in a project instance. It checks its arguments itself. */
export interface ToolInfo extends Omit<ToolDeclaration<Parameters>, "execute" | "formatValidationError"> {
  readonly id: string
  /** The user's own or a plugin's, even where it bears the id of a built-in tool. */
  readonly isCustom?: boolean
  readonly execute: (args: unknown, context: ToolContext) => Effect.Effect<ToolExecuteResult, Error>
}

/** A tool with the services that it needs. */
export interface Tool {
  readonly id: string
  readonly init: () => Effect.Effect<Omit<ToolInfo, "id">>
}

export class ToolInvalidArgumentsError extends Schema.TaggedError<ToolInvalidArgumentsError>()(
  "ToolInvalidArgumentsError",
  { tool: Schema.String, detail: Schema.String },
) {
  override get message() {
    return `The ${this.tool} tool was called with invalid arguments: ${this.detail}.\nPlease rewrite the input so it satisfies the expected schema.`
  }
}

export class ToolAbortedError extends Schema.TaggedError<ToolAbortedError>()("ToolAbortedError", {}) {
  override get message() {
    return "Tool execution aborted"
  }
}

/** Ends a call with words for the model. */
export const fail = (message: string) => Effect.fail(new Error(message))

/** For work that nobody wants any more once the call is aborted: it is interrupted, and the call fails. */
export const unlessAborted = <A, E, R>({ abort }: Pick<ToolContext, "abort">, work: Effect.Effect<A, E, R>) =>
  Effect.suspend((): Effect.Effect<A, E | ToolAbortedError, R> => {
    if (abort.aborted) return Effect.fail(new ToolAbortedError())
    const aborted = Effect.mapError(AppProcess.waitForAbort(abort), () => new ToolAbortedError())
    return Effect.raceFirst(work, aborted)
  })

/** Traces every call in the same way. */
export const traced =
  (id: string, run: ToolInfo["execute"]): ToolInfo["execute"] =>
  (input, context) =>
    Effect.withSpan(run(input, context), "Tool.execute", {
      attributes: {
        "tool.name": id,
        "session.id": context.sessionID,
        "message.id": context.messageID,
        ...(context.callID !== undefined && { "tool.call_id": context.callID }),
      },
    })

/**
 * Declares a tool. `declare` takes the services that the tool needs from its surroundings, and gives the declaration,
 * or an operation that makes a new one for each project instance.
 */
export const define = <P extends Parameters, R = never>(
  id: string,
  declare: Effect.Effect<ToolDeclaration<P> | (() => Effect.Effect<ToolDeclaration<P>>), never, R>,
) => {
  const tool = Effect.gen(function* () {
    const declared = yield* declare
    const truncate = yield* Truncate.Service
    const agents = yield* Agent.Service

    const shortened = Effect.fnUntraced(function* (result: ToolExecuteResult, agent: string) {
      if ("truncated" in result.metadata) return result
      const { content, ...truncation } = yield* truncate.output(result.output, {}, yield* agents.get(agent))
      return { ...result, output: content, metadata: { ...result.metadata, ...truncation } }
    })

    const wrap = ({ formatValidationError, execute, ...declaration }: ToolDeclaration<P>): Omit<ToolInfo, "id"> => {
      const decode = Schema.decodeUnknownEffect(declaration.parameters, { errors: "all" })
      const refuse = (error: Schema.SchemaError) =>
        new ToolInvalidArgumentsError({ tool: id, detail: formatValidationError?.(error) ?? error.message })
      const run = Effect.fnUntraced(function* (input: unknown, context: ToolContext) {
        const args = yield* Effect.mapError(decode(input), refuse)
        return yield* shortened(yield* execute(args, context), context.agent)
      })
      return { ...declaration, execute: traced(id, run) }
    }

    const init = () => Effect.map(typeof declared === "function" ? declared() : Effect.succeed(declared), wrap)
    return { id, init } satisfies Tool
  })
  return Object.assign(tool, { id })
}

/** Makes the tool ready for the current project instance. */
export const init = (tool: Tool): Effect.Effect<ToolInfo> =>
  Effect.map(tool.init(), (info) => ({ ...info, id: tool.id }))
