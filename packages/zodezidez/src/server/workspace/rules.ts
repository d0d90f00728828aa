// Which requests for a workspace stay on the control plane, and where the others go.
import * as RequestUrl from "@zodezidez/server/request-url"
import { route } from "../../control-plane/workspace-server.ts"

/** The first that matches decides. Sessions are read from the copy that this server keeps. */
const RULES: ReadonlyArray<{ readonly method?: string; readonly path: string; readonly action: "local" | "forward" }> =
  [
    { path: "/experimental/workspace", action: "local" },
    { path: "/session/status", action: "forward" },
    { method: "GET", path: "/session", action: "local" },
  ]

export const isLocalWorkspaceRoute = (method: string, path: string) =>
  RULES.find((rule) => (rule.method ?? method) === method && `${path}/`.startsWith(`${rule.path}/`))?.action === "local"

/** `request` is the target of the request: its path and its query. */
export const workspaceProxyURL = (server: string, request: string) => {
  const url = route(server, RequestUrl.path(request))
  const query = RequestUrl.query(request)
  for (const name of ["workspace", "directory"]) query.delete(name)
  url.search = query.toString()
  return url
}
