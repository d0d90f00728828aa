// Which language servers a project has: those of the catalogue with the changes that its configuration makes.
import type * as ConfigLSP from "@zodezidez/core/v1/config/lsp"
import type { Settings } from "./client.ts"
import { spawn } from "./launch.ts"
import { instanceDirectory } from "./server/root.ts"
import { catalogue, type Flags, type LSPServer } from "./server.ts"

/**
 * Without the disabled form, what is left has a command to start.
 */
type Entry = Exclude<ConfigLSP.Entry, typeof ConfigLSP.Disabled.Type>

/**
 * The configuration wins over the catalogue. An id that the catalogue doesn't know handles no
 * files unless its entry names extensions, and works in the instance's directory.
 */
const configured = (id: string, entry: Entry, known: LSPServer | undefined): LSPServer => ({
  id,
  extensions: entry.extensions ?? known?.extensions ?? [],
  root: known?.root ?? instanceDirectory,
  spawn: async (root) => {
    const [program = "", ...args] = entry.command
    const initialization: Settings | undefined = entry.initialization
    return { process: spawn(program, args, { cwd: root, env: entry.env }), initialization }
  },
})

export const enabledServers = (
  config: ConfigLSP.Info | undefined,
  { experimentalLspTy }: Pick<Flags, "experimentalLspTy">,
): ReadonlyMap<string, LSPServer> => {
  // Both a missing setting and false end here; true goes on with the plain catalogue.
  if (!config) return new Map()
  // Only one of the two Python servers stays. An entry for the one left out finds nothing known to
  // fall back on.
  const replaced = experimentalLspTy ? "pyright" : "ty"
  const servers = new Map(catalogue.filter(({ id }) => id !== replaced).map((server) => [server.id, server]))
  for (const [id, entry] of Object.entries(config === true ? {} : config)) {
    if (entry.disabled === true) servers.delete(id)
    else servers.set(id, configured(id, entry, servers.get(id)))
  }
  return servers
}
