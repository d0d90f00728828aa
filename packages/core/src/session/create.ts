// Creates a session. Both generations share its row, so it begins with the first generation's event.
import { relative } from "node:path"
import * as V1 from "@zodezidez/schema/v1/session"
import { Clock, Effect } from "effect"
import * as Database from "../database.ts"
import * as Event from "../event.ts"
import { InstallationVersion } from "../installation/version.ts"
import { ProjectTable } from "../project/sql.ts"
import * as Project from "../project.ts"
import { resolve } from "../util/path.ts"
import * as Slug from "../util/slug.ts"
import type { CreateInput } from "./contract.ts"
import { SessionAlreadyProjected } from "./projector.ts"
import { ID } from "./schema.ts"
import * as SessionStore from "./store.ts"

/**
 * Resolves the project of a location, makes sure that its row exists, publishes the event that
 * creates the session, and reads the session back. The services are taken once, when this effect
 * runs, and the function that it gives uses them for each call. The id decides the outcome: one
 * that is already stored gives that session, with no new event. The session's own row is not
 * written here, so the final read relies on the publication having projected it.
 */
export const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* Event.Service
  const projects = yield* Project.Service
  const store = yield* SessionStore.Service

  return Effect.fn("V2Session.create")(function* ({ id = ID.create(), agent, model, location }: CreateInput) {
    // A stored session is returned as it is; the agent, model and location of this call are not
    // compared with it.
    const stored = yield* store.get(id)
    if (stored) return stored
    const project = yield* projects.resolve(location.directory)
    const row = { id: project.id, worktree: project.directory, vcs: project.vcs?.type, sandboxes: [] }
    // A project that is already known keeps its row: on a conflict nothing is updated, neither
    // worktree nor vcs.
    yield* Effect.orDie(db.insert(ProjectTable).values(row).onConflictDoNothing().run())

    // Git names the top of the project by its real path.
    const real = project.vcs ? resolve(location.directory) : location.directory
    const now = yield* Clock.currentTimeMillis
    const info: V1.SessionInfo = {
      id,
      slug: Slug.create(),
      version: InstallationVersion,
      projectID: project.id,
      directory: location.directory,
      path: relative(project.directory, real).replaceAll("\\", "/"),
      workspaceID: location.workspaceID,
      title: `New session - ${new Date(now).toISOString()}`,
      agent,
      model,
      cost: 0,
      tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
      time: { created: now, updated: now },
    }
    // Of two that are created with one id at the same moment, the first stands.
    yield* Effect.catchDefect(events.publish(V1.Event.Created, { sessionID: id, info }, { location }), (defect) =>
      defect instanceof SessionAlreadyProjected ? Effect.void : Effect.die(defect),
    )
    // Read back instead of answering with `info`: after a lost race the stored session is the
    // other call's, with its own slug and title.
    return (yield* store.get(id)) ?? (yield* Effect.die(new Error(`Session not found: ${id}`)))
  })
})
