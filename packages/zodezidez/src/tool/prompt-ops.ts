// What the session engine lends to a tool that runs a subagent.
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type { Effect } from "effect"
import type { PartInput, PromptInput } from "../session/prompt-input.ts"

export interface PromptOps {
  /** Stops a session and the jobs that belong to it. */
  readonly cancel: (sessionID: SessionID) => Effect.Effect<void>
  /** A prompt's text with the files and agents that it names. */
  readonly resolvePromptParts: (text: string) => Effect.Effect<ReadonlyArray<PartInput>>
  /** Stores a user message, runs the session's loop, and gives its last answer. */
  readonly prompt: (input: PromptInput) => Effect.Effect<SessionV1.WithParts>
}
