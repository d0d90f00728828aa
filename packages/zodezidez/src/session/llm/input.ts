// What a call of a language model is made from.
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as PermissionV1 from "@zodezidez/schema/v1/permission"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type { ModelMessage, ToolSet } from "ai"
import type * as Agent from "../../agent/agent.ts"
import type * as Provider from "../../provider/provider.ts"

export interface StreamInput {
  /** The user message that is being answered. */
  readonly user: SessionV1.User
  readonly sessionID: SessionID
  readonly parentSessionID?: SessionID | undefined
  readonly model: Provider.Model
  readonly agent: Agent.Info
  /** The session's own rules; they come after the agent's. */
  readonly permission?: PermissionV1.Ruleset | undefined
  /** Stands between the agent's prompt and the one of the user message. */
  readonly system: ReadonlyArray<string>
  readonly messages: ReadonlyArray<ModelMessage>
  readonly tools: ToolSet
  readonly toolChoice?: "auto" | "required" | "none" | undefined
  /** A side task, such as a title, that needs little thought. */
  readonly small?: boolean | undefined
  /** How often the SDK may repeat a request that fails. Steps of a session have a retry policy of their own. */
  readonly retries?: number | undefined
}
