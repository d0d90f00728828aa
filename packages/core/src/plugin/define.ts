// How a built-in plugin is declared. Besides the host it may use these services.
import type { HttpClient } from "effect/http"
import type * as Agent from "../agent.ts"
import type * as Catalog from "../catalog.ts"
import type * as Command from "../command.ts"
import type * as Config from "../config.ts"
import type * as Event from "../event.ts"
import type * as FileSystem from "../filesystem.ts"
import type * as FSUtil from "../fs-util.ts"
import type * as Global from "../global.ts"
import type * as Integration from "../integration.ts"
import type * as Location from "../location.ts"
import type * as ModelFeed from "../model-feed.ts"
import type * as Npm from "../npm.ts"
import type * as Reference from "../reference.ts"
import type * as Skill from "../skill.ts"
import type { Plugin } from "./host.ts"

/**
 * The requirements that the effect of a built-in plugin may have. A plugin handed to the host's
 * own "add" may have none of them besides its scope, as its type leaves them at never.
 */
export type Services =
  | Agent.Service
  | Catalog.Service
  | Command.Service
  | Config.Service
  | Event.Service
  | FileSystem.Service
  | FSUtil.Service
  | Global.Service
  | HttpClient.HttpClient
  | Integration.Service
  | Location.Service
  | ModelFeed.Service
  | Npm.Service
  | Reference.Service
  | Skill.Service

/**
 * Returns its argument as it is. The gain is in the types: an effect that needs a service outside
 * the list doesn't compile.
 */
export const define = (plugin: Plugin<Services>) => plugin
