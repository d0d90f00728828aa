// All routes of the server. A new group is added here, and its handlers in `routes.ts`.

import * as HttpApi from "effect/http-api/HttpApi"
import { ConfigApi } from "./groups/config.ts"
import { ControlApi } from "./groups/control.ts"
import { ControlPlaneApi } from "./groups/control-plane.ts"
import { EventApi } from "./groups/event.ts"
import { ExperimentalApi } from "./groups/experimental.ts"
import { FileApi } from "./groups/file.ts"
import { GlobalApi } from "./groups/global.ts"
import { InstanceApi } from "./groups/instance.ts"
import { McpApi } from "./groups/mcp.ts"
import { PermissionApi } from "./groups/permission.ts"
import { ProjectApi } from "./groups/project.ts"
import { ProjectCopyNameApi } from "./groups/project-copy-name.ts"
import { ProviderApi } from "./groups/provider.ts"
import { PtyApi, PtyConnectApi } from "./groups/pty.ts"
import { QuestionApi } from "./groups/question.ts"
import { SessionApi } from "./groups/session.ts"
import { SyncApi } from "./groups/sync.ts"
import { TuiApi } from "./groups/tui.ts"
import { WorkspaceApi } from "./groups/workspace.ts"

export const RootHttpApi = HttpApi.make("zodezidez-root")
  .addHttpApi(ControlApi)
  .addHttpApi(ControlPlaneApi)
  .addHttpApi(GlobalApi)

export const InstanceHttpApi = HttpApi.make("zodezidez-instance")
  .addHttpApi(ConfigApi)
  .addHttpApi(ExperimentalApi)
  .addHttpApi(FileApi)
  .addHttpApi(InstanceApi)
  .addHttpApi(ProjectApi)
  .addHttpApi(ProjectCopyNameApi)
  .addHttpApi(ProviderApi)
  .addHttpApi(EventApi)
  .addHttpApi(McpApi)
  .addHttpApi(PermissionApi)
  .addHttpApi(PtyApi)
  .addHttpApi(PtyConnectApi)
  .addHttpApi(QuestionApi)
  .addHttpApi(SessionApi)
  .addHttpApi(SyncApi)
  .addHttpApi(TuiApi)
  .addHttpApi(WorkspaceApi)
