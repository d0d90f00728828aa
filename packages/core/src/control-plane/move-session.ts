// Moves a session to another directory of its project, with the uncommitted changes of the old one if asked to. The
// source gives its changes up last, when the destination has them and the session has moved.
import { relative } from "node:path"
import { AbsolutePath, optional, RelativePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import * as SessionEvent from "@zodezidez/schema/session-event"
import { SessionID } from "@zodezidez/schema/session-id"
import { Context, DateTime, Effect, Layer, Schema } from "effect"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as EventV2 from "../event.ts"
import * as FSUtil from "../fs-util.ts"
import * as Git from "../git.ts"
import * as ProjectV2 from "../project.ts"
import { NotFoundError } from "../session/errors.ts"
import * as SessionStore from "../session/store.ts"

export const Destination = Schema.Struct({ directory: AbsolutePath }).annotate({
  identifier: "MoveSession.Destination",
})

export const Input = Schema.Struct({
  sessionID: SessionID,
  destination: Destination,
  moveChanges: optional(Schema.Boolean),
}).annotate({ identifier: "MoveSession.Input" })
export type Input = typeof Input.Type

const message = Schema.String

/**
 * `expected` is the project that the session records, `actual` that of the destination.
 */
export class DestinationProjectMismatchError extends Schema.TaggedError<DestinationProjectMismatchError>()(
  "MoveSession.DestinationProjectMismatchError",
  { expected: ProjectID, actual: ProjectID },
) {}

export class DestinationMissingError extends Schema.TaggedError<DestinationMissingError>()(
  "MoveSession.DestinationMissingError",
  { message },
) {}

export class CaptureChangesError extends Schema.TaggedError<CaptureChangesError>()("MoveSession.CaptureChangesError", {
  message,
}) {}

export class ApplyChangesError extends Schema.TaggedError<ApplyChangesError>()("MoveSession.ApplyChangesError", {
  message,
}) {}

/** The session has moved, and both directories hold the changes. */
export class ResetSourceChangesError extends Schema.TaggedError<ResetSourceChangesError>()(
  "MoveSession.ResetSourceChangesError",
  { directory: AbsolutePath, message, cause: optional(Schema.Unknown) },
) {}

/**
 * Only after the last of these has the session moved. The others end the move before its event is
 * published.
 */
export type Failure =
  | NotFoundError
  | DestinationMissingError
  | DestinationProjectMismatchError
  | CaptureChangesError
  | ApplyChangesError
  | ResetSourceChangesError

export interface Interface {
  /** `stop` ends the session's work. It is run once the move is known to be possible. */
  readonly moveSession: <E = never, R = never>(
    input: Input,
    stop?: Effect.Effect<unknown, E, R>,
  ) => Effect.Effect<void, Failure | E, R>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ControlPlaneMoveSession") {}

const make = Effect.gen(function* () {
  const events = yield* EventV2.Service
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const projects = yield* ProjectV2.Service
  const sessions = yield* SessionStore.Service

  // Finds the repository that a path lies in. It fails with a plain error, whose message
  // `capture`, `apply` and `discard` each wrap in their own tagged error.
  const place = (path: AbsolutePath, role: "Source" | "Destination") =>
    Effect.flatMap(git.repo.discover(path), (repository) =>
      repository ? Effect.succeed({ repository, path }) : Effect.fail(new Error(`${role} is not a Git repository`)),
    )

  const capture = (source: AbsolutePath) =>
    place(source, "Source").pipe(
      Effect.flatMap(git.change.capture),
      Effect.mapError(({ message }) => new CaptureChangesError({ message })),
    )

  const apply = (source: AbsolutePath, destination: AbsolutePath, changes: Git.ChangeSet) =>
    Effect.gen(function* () {
      const { repository: origin } = yield* place(source, "Source")
      yield* git.change.apply({ ...(yield* place(destination, "Destination")), changes, origin })
    }).pipe(Effect.mapError(({ message }) => new ApplyChangesError({ message })))

  // Captures the source a second time and clears it only if the bytes equal those that were
  // carried. A file added in between makes the two differ, and then the source is left untouched.
  const discard = (directory: AbsolutePath, carried: Git.ChangeSet) =>
    Effect.gen(function* () {
      const source = yield* place(directory, "Source")
      // What was edited since the capture exists nowhere else.
      if (Buffer.compare(yield* git.change.capture(source), carried) !== 0) {
        return yield* Effect.fail(new Error("The source directory changed during the move, so it keeps its changes"))
      }
      yield* git.change.discard({ ...source, changes: carried })
    }).pipe(Effect.mapError((cause) => new ResetSourceChangesError({ directory, message: cause.message, cause })))

  // The move cannot be interrupted, so a caller that gives up does not leave it halfway, with
  // changes applied but no event published.
  return Service.of({
    moveSession: Effect.fn("MoveSession.moveSession")(function* (
      { sessionID, destination, moveChanges },
      stop = Effect.void,
    ) {
      const session = yield* sessions.get(sessionID)
      if (!session) return yield* new NotFoundError({ sessionID })
      // The place that the store gives comes first, and the location recorded in the session
      // serves only when there is none.
      const { directory: source } = (yield* sessions.place(session)) ?? session.location
      const { directory } = destination
      // A move to the same directory succeeds without running `stop` or publishing anything.
      if (directory === source) return
      // Asked before the projects are resolved, so that a missing directory is reported as missing
      // and not as one of another project.
      if (!(yield* fs.isDir(directory))) {
        return yield* new DestinationMissingError({ message: `Destination directory does not exist: ${directory}` })
      }

      const [from, to] = [yield* projects.resolve(source), yield* projects.resolve(directory)]
      if (session.projectID !== to.id) {
        return yield* new DestinationProjectMismatchError({ expected: session.projectID, actual: to.id })
      }

      // Runs after the checks, so a refused move does not end the session's work, and before the
      // capture, so that this work no longer edits what is being captured. If `stop` fails, the
      // move ends here with its error.
      yield* stop
      // Directories under the same top share one working tree. On a move from "/repo" to
      // "/repo/web" the changes are there already, and discarding them afterwards would destroy
      // them.
      const changes = moveChanges && from.directory !== to.directory ? yield* capture(source) : undefined
      // An empty set is neither applied nor discarded. If applying fails, the session stays where
      // it was and the source keeps its changes.
      if (changes?.length) yield* apply(source, directory, changes)
      // Git names the top by its real path.
      const subdirectory = RelativePath.make(relative(to.directory, FSUtil.resolve(directory)).replaceAll("\\", "/"))
      const timestamp = yield* DateTime.now
      // Published after the changes are applied, so that the session is not sent to a directory
      // that lacks them, and before the discard, so that until then the source still has its copy.
      yield* events.publish(SessionEvent.Moved, { sessionID, location: { directory }, subdirectory, timestamp })
      // A failure here reaches the caller although the move itself stands, so repeating the call
      // would not be a plain retry.
      if (changes?.length) yield* discard(source, changes)
    }, Effect.uninterruptible),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Git.node, EventV2.node, ProjectV2.node, SessionStore.node],
})
