// The services that every location has of its own. A new one is added here.

import * as Agent from "./agent.ts"
import * as Catalog from "./catalog.ts"
import * as Command from "./command.ts"
import * as Config from "./config.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as FileMutation from "./file-mutation.ts"
import * as FileSystemSearch from "./filesystem/search.ts"
import * as FileWatcher from "./filesystem/watcher.ts"
import * as FileSystem from "./filesystem.ts"
import * as Image from "./image.ts"
import * as Integration from "./integration.ts"
import * as Location from "./location.ts"
import * as LocationMutation from "./location-mutation.ts"
import * as PluginInternal from "./plugin/internal.ts"
import * as Plugin from "./plugin.ts"
import * as Policy from "./policy.ts"
import * as ProjectCopy from "./project/copy.ts"
import * as Pty from "./pty.ts"
import * as Reference from "./reference.ts"
import * as Skill from "./skill.ts"

/** In the order in which they are built: each may use those before it. */
export const locationServices = LayerNode.group([
  Location.node,
  Policy.node,
  Config.node,
  Agent.node,
  Command.node,
  Reference.node,
  Integration.node,
  Catalog.node,
  Plugin.node,
  PluginInternal.node,
  ProjectCopy.node,
  ProjectCopy.refreshNode,
  FileSystemSearch.node,
  FileSystem.node,
  FileWatcher.node,
  Pty.node,
  Skill.node,
  LocationMutation.node,
  FileMutation.node,
  Image.node,
])

export type LocationServices = LayerNode.Provides<typeof locationServices>
export type LocationServicesError = LayerNode.Failure<typeof locationServices>
