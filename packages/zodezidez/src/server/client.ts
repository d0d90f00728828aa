// The client of the server's own API, for code inside the server such as plugins. The table says under which names it
// offers the declared routes.
import type { EventSchema, GlobalEvent } from "@zodezidez/schema/event-frame"
import { type Client, connect, type Options, streamOf } from "@zodezidez/sdk/client"
import * as HttpClient from "@zodezidez/sdk/http-client"
import { InstanceHttpApi, RootHttpApi } from "./api.ts"

const control = RootHttpApi.groups.control.endpoints
const instance = InstanceHttpApi.groups.instance.endpoints
const { config, event, experimental, file, mcp, project, provider, pty, session, tui } = InstanceHttpApi.groups

const { permissionRespond, ...sessionRoutes } = session.endpoints
const { controlNext, controlResponse, ...tuiRoutes } = tui.endpoints

const auth = {
  remove: mcp.endpoints.authRemove,
  start: mcp.endpoints.authStart,
  callback: mcp.endpoints.authCallback,
  authenticate: mcp.endpoints.authAuthenticate,
  set: control.authSet,
}

const routes = {
  global: { event: streamOf<typeof GlobalEvent.Encoded>(RootHttpApi.groups.global.endpoints.event) },
  project: { list: project.endpoints.list, current: project.endpoints.current },
  pty: { ...pty.endpoints, connect: InstanceHttpApi.groups["pty-connect"].endpoints.connect },
  config: config.endpoints,
  tool: { ids: experimental.endpoints.toolIDs, list: experimental.endpoints.tool },
  instance: { dispose: instance.dispose },
  path: { get: instance.path },
  vcs: { get: instance.vcs },
  session: sessionRoutes,
  command: { list: instance.command },
  provider: {
    list: provider.endpoints.list,
    auth: provider.endpoints.auth,
    oauth: { authorize: provider.endpoints.authorize, callback: provider.endpoints.callback },
  },
  find: { text: file.endpoints.findText, files: file.endpoints.findFile, symbols: file.endpoints.findSymbol },
  file: { list: file.endpoints.list, read: file.endpoints.content, status: file.endpoints.status },
  app: { log: control.log, agents: instance.agent },
  mcp: {
    status: mcp.endpoints.status,
    add: mcp.endpoints.add,
    connect: mcp.endpoints.connect,
    disconnect: mcp.endpoints.disconnect,
    auth,
  },
  lsp: { status: instance.lsp },
  formatter: { status: instance.formatter },
  tui: { ...tuiRoutes, control: { next: controlNext, response: controlResponse } },
  auth,
  event: { subscribe: streamOf<typeof EventSchema.Encoded>(event.endpoints.subscribe) },
  postSessionIdPermissionsPermissionId: permissionRespond,
}

export type ZodezidezClient = Client<typeof routes>

export const createZodezidezClient = (options: Options): ZodezidezClient => connect(routes, HttpClient.make(options))
