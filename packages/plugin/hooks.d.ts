// What a plugin can take part in.
import type { AuthHook, ProviderHook } from "./auth.js"
import type { MessageWithParts, Part, UserMessage } from "./message.js"
import type { Model, Provider } from "./model.js"
import type { ToolDefinition } from "./tool.js"

interface ModelCall {
  readonly sessionID: string
  /** The agent's name. */
  readonly agent: string
  readonly model: Model
  readonly provider: Provider
  /** The user message that is being answered. */
  readonly message: UserMessage
}

interface ToolCall {
  readonly tool: string
  readonly sessionID: string
  readonly callID: string
}

/**
 * The moments at which the server calls plugins: one after the other in the order in which they were loaded, each with
 * what the one before it left in `output`. Where a moment says "in place", the server goes on with the values that it
 * put into `output`, so change those; elsewhere a new value counts too. A hook that throws ends what the server was
 * doing.
 */
export interface Triggers {
  /** A user message is about to be stored. In place. */
  "chat.message": {
    readonly input: {
      readonly sessionID: string
      readonly agent?: string | undefined
      readonly model?: { readonly providerID: string; readonly modelID: string } | undefined
      readonly messageID?: string | undefined
      readonly variant?: string | undefined
    }
    readonly output: { message: UserMessage; parts: Array<Part> }
  }
  /** The user ran a slash command, whose text becomes a prompt. In place. */
  "command.execute.before": {
    readonly input: { readonly command: string; readonly sessionID: string; readonly arguments: string }
    /** Parts without an id get one later. */
    readonly output: { parts: Array<any> }
  }
  /** The history is about to be turned into the messages of a model call. In place. */
  "experimental.chat.messages.transform": {
    readonly input: Readonly<Record<string, never>>
    readonly output: { messages: Array<MessageWithParts> }
  }
  /** The system prompt of a model call; each text becomes a message. In place. */
  "experimental.chat.system.transform": {
    readonly input: { readonly sessionID?: string | undefined; readonly model: Model }
    readonly output: { system: Array<string> }
  }
  /** The settings of a model call. */
  "chat.params": {
    readonly input: ModelCall
    readonly output: {
      temperature?: number | undefined
      topP?: number | undefined
      topK?: number | undefined
      maxOutputTokens?: number | undefined
      /** For the provider's SDK package. */
      options: Record<string, any>
    }
  }
  /** Headers for the request of a model call; they win over the server's own. */
  "chat.headers": {
    readonly input: ModelCall
    readonly output: { headers: Record<string, string> }
  }
  /** A tool as the model is told about it. */
  "tool.definition": {
    readonly input: { readonly toolID: string }
    readonly output: { description: string; parameters: any; jsonSchema?: any }
  }
  /** A tool is about to run. In place. */
  "tool.execute.before": {
    readonly input: ToolCall
    readonly output: { args: any }
  }
  /** A tool has run. The output is its result, in place; a subtask that failed has none. */
  "tool.execute.after": {
    readonly input: ToolCall & { readonly args: any }
    readonly output: any
  }
  /** Variables for a command or a terminal that is about to start. */
  "shell.env": {
    readonly input: {
      readonly cwd: string
      readonly sessionID?: string | undefined
      readonly callID?: string | undefined
    }
    readonly output: { env: Record<string, string> }
  }
  /** The model has finished a text. */
  "experimental.text.complete": {
    readonly input: { readonly sessionID: string; readonly messageID: string; readonly partID: string }
    readonly output: { text: string }
  }
  /** A session is about to be summarised. A `prompt` replaces the server's own, `context` adds to it. */
  "experimental.session.compacting": {
    readonly input: { readonly sessionID: string }
    readonly output: { context: Array<string>; prompt?: string | undefined }
  }
  /** A session was summarised on its own account; `enabled` lets the model go on with its work. */
  "experimental.compaction.autocontinue": {
    readonly input: {
      readonly sessionID: string
      readonly agent: string
      readonly model: Model
      readonly provider: {
        readonly source: Provider["source"]
        readonly info: Provider
        readonly options: Readonly<Record<string, any>>
      }
      readonly message: UserMessage
      /** The request was larger than the provider allows. */
      readonly overflow: boolean
    }
    readonly output: { enabled: boolean }
  }
  /** A small model for quick tasks is wanted, and the configuration names none. */
  "experimental.provider.small_model": {
    readonly input: { readonly provider: Provider }
    readonly output: { model?: Model | undefined }
  }
}

export type Trigger = keyof Triggers

export type TriggerHooks = {
  [Name in Trigger]?: (input: Triggers[Name]["input"], output: Triggers[Name]["output"]) => void | Promise<void>
}

/** What a plugin adds to the directory that it was loaded for. */
export interface Hooks extends TriggerHooks {
  /** Hears every event of the directory. Nobody waits for it. */
  event?(input: { readonly event: { readonly id: string; readonly type: string; readonly properties: any } }): unknown
  /** May change the configuration, once all plugins are loaded. */
  config?(config: Record<string, any>): void | Promise<void>
  /** The directory is no longer in use, or the server ends. */
  dispose?(): void | Promise<void>
  /** Tools by their ids. */
  tool?: Readonly<Record<string, ToolDefinition>>
  auth?: AuthHook
  provider?: ProviderHook
}
