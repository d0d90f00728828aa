// The services that every location has of its own. A new one is added here.

import * as Agent from "./agent.ts"
import * as AISDK from "./aisdk.ts"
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
import * as Permission from "./permission.ts"
import * as PluginInternal from "./plugin/internal.ts"
import * as Plugin from "./plugin.ts"
import * as Policy from "./policy.ts"
import * as ProjectCopy from "./project/copy.ts"
import * as Pty from "./pty.ts"
import * as Question from "./question.ts"
import * as Reference from "./reference.ts"
import * as SessionRunnerModel from "./session/runner/model.ts"
import * as SessionRunner from "./session/runner.ts"
import * as SessionTodo from "./session/todo.ts"
import * as Skill from "./skill.ts"
import * as Snapshot from "./snapshot.ts"
import * as SystemContextBuiltIns from "./system-context/builtins.ts"
import * as ReferenceGuidance from "./system-context/reference-guidance.ts"
import * as SystemContextRegistry from "./system-context/registry.ts"
import * as SkillGuidance from "./system-context/skill-guidance.ts"
import * as BuiltInTools from "./tool/built-in.ts"
import * as ToolOutputStore from "./tool/output-store.ts"
import * as ReadToolFileSystem from "./tool/read/file-system.ts"
import * as ToolRegistry from "./tool/registry.ts"
import * as Tools from "./tool/tools.ts"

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
  AISDK.node,
  Plugin.node,
  PluginInternal.node,
  ProjectCopy.node,
  ProjectCopy.refreshNode,
  FileSystemSearch.node,
  FileSystem.node,
  FileWatcher.node,
  Pty.node,
  Skill.node,
  SystemContextRegistry.node,
  SystemContextBuiltIns.node,
  LocationMutation.node,
  FileMutation.node,
  Permission.node,
  ToolOutputStore.node,
  ToolRegistry.node,
  Tools.node,
  Image.node,
  SkillGuidance.node,
  ReferenceGuidance.node,
  SessionTodo.node,
  Question.node,
  ReadToolFileSystem.node,
  BuiltInTools.node,
  SessionRunnerModel.node,
  Snapshot.node,
  SessionRunner.node,
])

/**
 * Computed from the group above, so a node that is added there needs no second entry here. The
 * map's interface takes this with `import type` and can therefore name the services without
 * loading this list at run time. The builder in `location-services.ts` accepts any node as its
 * `services` and compiles it to a layer of `any`: a set carries this type whatever group it was
 * built from, which is why the test with a group of two services has to cast.
 */
export type LocationServices = LayerNode.Provides<typeof locationServices>
/**
 * What building a set can fail with. Both `get` and `hold` of the map have it as their error, so a
 * node whose layer brings a new failure changes what their callers must handle. It reaches whoever
 * asked for the set; the failed set is then dropped, and the next request builds again.
 */
export type LocationServicesError = LayerNode.Failure<typeof locationServices>
