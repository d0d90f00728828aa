// Every event that the server knows, in the inventories that its streams and its documentation are made from.

import * as Catalog from "./catalog.ts"
import * as CommandEvent from "./command-event.ts"
import { inventory, latest } from "./event.ts"
import * as FileSystem from "./filesystem.ts"
import * as FileWatcher from "./filesystem-watcher.ts"
import * as InstallationEvent from "./installation-event.ts"
import * as Integration from "./integration.ts"
import * as LspEvent from "./lsp-event.ts"
import * as McpEvent from "./mcp-event.ts"
import * as ModelFeedEvent from "./model-feed-event.ts"
import * as Permission from "./permission.ts"
import * as Plugin from "./plugin.ts"
import * as Project from "./project.ts"
import * as ProjectDirectories from "./project-directories.ts"
import * as Pty from "./pty.ts"
import * as Question from "./question.ts"
import * as Reference from "./reference.ts"
import * as ServerEvent from "./server-event.ts"
import * as SessionEvent from "./session-event.ts"
import * as SessionTodo from "./session-todo.ts"
import * as TuiEvent from "./tui-event.ts"
import * as PermissionV1 from "./v1/permission.ts"
import * as QuestionV1 from "./v1/question.ts"
import * as SessionV1 from "./v1/session.ts"
import * as SessionCompaction from "./v1/session-compaction.ts"
import * as SessionStatus from "./v1/session-status.ts"
import * as VcsEvent from "./vcs-event.ts"
import * as WorkspaceEvent from "./workspace-event.ts"
import * as WorktreeEvent from "./worktree-event.ts"

export { Durable } from "./durable-event-manifest.ts"

const session = SessionV1.Event
/**
 * These reach the location stream through `coreDefinitions`. The durable map is not built from
 * this list but from `SessionV1.Event.Definitions`, so an event added only here could not be read
 * back from the log.
 */
export const sessionV1DurableDefinitions = inventory(
  session.Created,
  session.Updated,
  session.Deleted,
  session.MessageUpdated,
  session.MessageRemoved,
  session.PartUpdated,
  session.PartRemoved,
)
/**
 * Kept apart from the durable ones because they go into `Definitions` alone: `ServerDefinitions`
 * leaves them out, so the location stream's inventory has no part deltas, diffs or errors of this
 * engine.
 */
export const sessionV1LiveDefinitions = inventory(session.PartDelta, session.Diff, session.Error)

/**
 * Joins both session engines. Of the first it takes only the durable events, of the second its
 * whole `Definitions` list.
 */
export const coreDefinitions = inventory(...sessionV1DurableDefinitions, ...SessionEvent.Definitions)

/**
 * Shared by `ServerDefinitions` and `Definitions`, as is `featureDefinitions`. An event added to
 * either group therefore shows up in both inventories; one meant for the full list only belongs
 * directly in `Definitions`.
 */
export const foundationDefinitions = inventory(
  ...ModelFeedEvent.Definitions,
  ...Integration.Event.Definitions,
  ...Catalog.Event.Definitions,
  ...coreDefinitions,
)

/**
 * `FileSystem.Edited` is a single definition and not a list, hence no spread.
 */
export const featureDefinitions = inventory(
  FileSystem.Edited,
  ...Reference.Event.Definitions,
  ...Permission.Event.Definitions,
  ...Plugin.Event.Definitions,
  ...ProjectDirectories.Event.Definitions,
  ...FileWatcher.Event.Definitions,
  ...Pty.Event.Definitions,
  ...Question.Event.Definitions,
)

/** What the stream of the location API carries. */
export const ServerDefinitions = inventory(
  ...foundationDefinitions,
  ...featureDefinitions,
  ...SessionTodo.Event.Definitions,
)

/** All of them. */
export const Definitions = inventory(
  ...foundationDefinitions,
  ...sessionV1LiveDefinitions,
  ...InstallationEvent.Definitions,
  ...featureDefinitions,
  ...SessionTodo.Event.Definitions,
  ...LspEvent.Definitions,
  ...PermissionV1.Event.Definitions,
  ...TuiEvent.Definitions,
  ...McpEvent.Definitions,
  ...CommandEvent.Definitions,
  ...Project.Event.Definitions,
  ...SessionStatus.Event.Definitions,
  ...QuestionV1.Event.Definitions,
  ...SessionCompaction.Event.Definitions,
  ...VcsEvent.Definitions,
  ...WorkspaceEvent.Definitions,
  ...WorktreeEvent.Definitions,
  ...ServerEvent.Definitions,
)

/**
 * Computed at import, so two different definitions of one type that no version tells apart throw
 * here and stop whatever imports this module. With versions 1 and 2 of a type, 2 is kept. The
 * frame schemas are made from these values.
 */
export const Latest = latest(Definitions)
