// The terminals of the current instance as its routes see them: one whose program has exited is gone.
import * as Pty from "@zodezidez/core/pty"
import { ptyNotFound } from "@zodezidez/server/not-found"
import { Effect } from "effect"
import * as InstanceLocation from "../effect/instance-location.ts"
import * as InstanceState from "../effect/instance-state.ts"

export const make = Effect.map(InstanceLocation.Service, (location) => {
  const use = <A, E>(operation: (pty: Pty.Interface) => Effect.Effect<A, E>) =>
    location.provide(Pty.Service.use(operation))

  /** Runs an operation on a terminal that is running. */
  const useOne = <A>(
    id: Pty.ID,
    operation: (pty: Pty.Interface, info: Pty.Info) => Effect.Effect<A, Pty.NotFoundError | Pty.ExitedError>,
  ) =>
    use((pty) =>
      Effect.flatMap(pty.get(id), (info) =>
        info.status === "running" ? operation(pty, info) : Effect.fail(new Pty.ExitedError({ ptyID: id })),
      ),
    ).pipe(Effect.mapError(ptyNotFound))

  return { use, useOne }
})

/** What a ticket is good for, besides the one terminal. */
export const ticketScope = Effect.all({ directory: InstanceState.directory, workspaceID: InstanceState.workspaceID })
