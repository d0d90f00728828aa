// The records that the processor and its parts hand to each other.
import type * as SessionV1 from "@zodezidez/core/v1/session"
import type { Types } from "effect"

/** The message while it is being written. Whoever changes a field stores the message afterwards. */
export type LiveMessage = Types.Mutable<SessionV1.Assistant>

export interface ToolOutput {
  readonly title: string
  readonly metadata: Readonly<Record<string, any>>
  readonly output: string
  readonly attachments?: ReadonlyArray<SessionV1.FilePart> | undefined
}
