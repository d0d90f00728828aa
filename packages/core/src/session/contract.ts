// What the service of second-generation sessions does.
import type * as Agent from "@zodezidez/schema/agent"
import type * as Location from "@zodezidez/schema/location"
import type * as Model from "@zodezidez/schema/model"
import type { PromptInput } from "@zodezidez/schema/prompt-input"
import type * as Revert from "@zodezidez/schema/revert"
import type { SessionDelivery } from "@zodezidez/schema/session-delivery"
import type * as SessionEvent from "@zodezidez/schema/session-event"
import type { Admitted } from "@zodezidez/schema/session-input"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import type { Effect, Stream } from "effect"
import type { SnapshotError } from "../snapshot.ts"
import type * as Errors from "./errors.ts"
import type { ListInput, MessagesInput } from "./pages.ts"
import type { RunError } from "./runner.ts"
import type { ID, Info } from "./schema.ts"

export interface CreateInput {
  readonly id?: ID | undefined
  readonly agent?: Agent.ID | undefined
  readonly model?: Model.Ref | undefined
  readonly location: Location.Ref
}

interface One {
  readonly sessionID: ID
}
interface OneMessage extends One {
  readonly messageID: SessionMessage.ID
}
interface After extends One {
  /** The number of the last event that the caller has. */
  readonly after?: number | undefined
}

export interface Submission extends One {
  /** Lets a client try again without sending the prompt twice. */
  readonly id?: SessionMessage.ID | undefined
  readonly prompt: PromptInput
  /** "steer" unless given. */
  readonly delivery?: SessionDelivery | undefined
  /** False leaves the prompt waiting until something else wakes the session. */
  readonly resume?: boolean | undefined
}

type Found<A = void, E = never> = Effect.Effect<A, Errors.NotFoundError | E>
type Messages = Found<ReadonlyArray<SessionMessage.Message>, Errors.MessageDecodeError>

export interface Interface {
  /** A session that has the id already is returned as it is. */
  readonly create: (input: CreateInput) => Effect.Effect<Info>
  readonly get: (sessionID: ID) => Found<Info>
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Info>>
  readonly messages: (input: MessagesInput) => Messages
  readonly message: (input: OneMessage) => Effect.Effect<SessionMessage.Message | undefined>
  /** What a model would be given now. */
  readonly context: (sessionID: ID) => Messages
  /** The stored events, then each new one, without end. */
  readonly events: (input: After) => Stream.Stream<SessionEvent.Durable, Errors.NotFoundError>
  readonly history: (
    input: After & { readonly limit: number },
  ) => Found<{ readonly events: ReadonlyArray<SessionEvent.Durable>; readonly hasMore: boolean }>

  /** Answers when the prompt is stored, and does not wait for the model. */
  readonly prompt: (input: Submission) => Found<Admitted, Errors.PromptConflictError | Errors.OperationUnavailableError>
  readonly switchAgent: (input: One & { readonly agent: Agent.ID }) => Found
  readonly switchModel: (input: One & { readonly model: Model.Ref }) => Found
  /** The sessions that this process drains. */
  readonly active: Effect.Effect<ReadonlySet<ID>>
  readonly resume: (sessionID: ID) => Found<void, RunError>
  readonly interrupt: (sessionID: ID) => Effect.Effect<void>
  readonly revert: {
    readonly stage: (
      input: OneMessage & { readonly files?: boolean | undefined },
    ) => Found<Revert.State, Errors.MessageNotFoundError | SnapshotError>
    readonly clear: (sessionID: ID) => Found<void, SnapshotError>
    readonly commit: (sessionID: ID) => Found
  }

  // These four always refuse: this engine has no such operations, and the API answers 503.
  readonly shell: () => Effect.Effect<never, Errors.OperationUnavailableError>
  readonly skill: () => Effect.Effect<never, Errors.OperationUnavailableError>
  readonly compact: (input: One) => Found<void, Errors.OperationUnavailableError>
  readonly wait: (sessionID: ID) => Found<void, Errors.OperationUnavailableError>
}
