// The services that every location has of its own. A new one is added here.

import * as Config from "./config.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as FileMutation from "./file-mutation.ts"
import * as FileSystemSearch from "./filesystem/search.ts"
import * as FileWatcher from "./filesystem/watcher.ts"
import * as FileSystem from "./filesystem.ts"
import * as Image from "./image.ts"
import * as Location from "./location.ts"
import * as LocationMutation from "./location-mutation.ts"
import * as Policy from "./policy.ts"
import * as ProjectCopy from "./project/copy.ts"
import * as Pty from "./pty.ts"

/** In the order in which they are built: each may use those before it. */
export const locationServices = LayerNode.group([
  Location.node,
  Policy.node,
  Config.node,
  ProjectCopy.node,
  ProjectCopy.refreshNode,
  FileSystemSearch.node,
  FileSystem.node,
  FileWatcher.node,
  Pty.node,
  LocationMutation.node,
  FileMutation.node,
  Image.node,
])

export type LocationServices = LayerNode.Provides<typeof locationServices>
export type LocationServicesError = LayerNode.Failure<typeof locationServices>
