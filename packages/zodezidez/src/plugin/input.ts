// What every plugin of a project directory is given.
import type { PluginInput } from "@zodezidez-ai/plugin"
import type { InstanceContext } from "../effect/instance-context.ts"
import type * as ServerAccess from "./server-access.ts"
import { registerAdapter } from "./workspace-adapters.ts"

const defaultUrl = "http://localhost:4096"

export const make = (
  { directory, worktree, project }: InstanceContext,
  server: ServerAccess.Interface,
): PluginInput => {
  const url = server.url()
  const headers = server.headers()
  return {
    client: server.createClient({
      baseUrl: url?.href ?? defaultUrl,
      directory,
      ...(headers && { headers }),
      ...(!url && { fetch: server.fetch }),
    }),
    project,
    worktree,
    directory,
    experimental_workspace: { register: (type, adapter) => registerAdapter(project.id, type, adapter) },
    get serverUrl() {
      return server.url() ?? new URL(defaultUrl)
    },
  }
}
