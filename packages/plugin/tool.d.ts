// Tools that the model can call.
import type { MessageWithParts } from "./message.js"

export interface ToolContext {
  readonly sessionID: string
  readonly messageID: string
  /** The model's name for this call. */
  readonly callID?: string | undefined
  readonly agent: string
  readonly directory: string
  readonly worktree: string
  /** Fires when the call is no longer wanted. Nothing else stops a running tool. */
  readonly abort: AbortSignal
  readonly messages: ReadonlyArray<MessageWithParts>
  readonly extra?: Readonly<Record<string, any>> | undefined
  /** Asks the user, unless a rule decides. Rejects when the answer is no. */
  ask(request: {
    readonly permission: string
    readonly patterns: ReadonlyArray<string>
    /** The patterns that an answer of "always" allows from then on. */
    readonly always: ReadonlyArray<string>
    readonly metadata: Readonly<Record<string, any>>
  }): Promise<void>
}

export type ToolResult =
  | string
  | {
      readonly output: string
      readonly title?: string | undefined
      readonly metadata?: Readonly<Record<string, any>> | undefined
      readonly attachments?:
        | ReadonlyArray<{
            readonly type: "file"
            readonly mime: string
            /** A `data:` address. */
            readonly url: string
            readonly filename?: string | undefined
          }>
        | undefined
    }

export interface ToolDefinition {
  /** For the model. */
  readonly description: string
  /** A schema for each argument. */
  readonly args: Readonly<Record<string, any>>
  execute(args: any, context: ToolContext): Promise<ToolResult>
}
