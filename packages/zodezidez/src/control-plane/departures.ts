// The sessions that were warped away from the server of a workspace. That server keeps its old copy of each, and its
// history would bring a session back that has been deleted here since.
import type { SessionID } from "@zodezidez/schema/session-id"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Schema, Semaphore } from "effect"
import * as Storage from "../storage/storage.ts"

const keyOf = (id: WorkspaceID) => ["workspace_departures", encodeURIComponent(id)]
const decode = Schema.decodeUnknownEffect(Schema.Array(Schema.String))

export const make = Effect.map(Storage.Service, (storage) => {
  const writing = Semaphore.makeUnsafe(1)

  const list = (id: WorkspaceID) =>
    storage.read(keyOf(id)).pipe(
      Effect.catchTag("NotFoundError", () => Effect.succeed([])),
      Effect.flatMap(decode),
      Effect.orDie,
    )

  return {
    list,
    add: (id: WorkspaceID, sessions: ReadonlyArray<SessionID>) =>
      Effect.flatMap(list(id), (known) => storage.write(keyOf(id), [...new Set([...known, ...sessions])])).pipe(
        writing.withPermit,
        Effect.orDie,
      ),
    forget: (id: WorkspaceID) => Effect.orDie(storage.remove(keyOf(id))),
  }
})

export type Departures = Effect.Success<typeof make>
