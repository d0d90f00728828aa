/** Everything behind the bridge. Start-up loads it while the browser starts, so its size costs the window no time. */

import type { Diagnostics } from "../diagnostics/log.ts"
import { registerIpc } from "../ipc/register.ts"
import type { Shell } from "../shell/contract.ts"
import { useSystemNetworkSettings } from "../util/network.ts"
import { createHandlers } from "./handlers.ts"
import { createServices } from "./services.ts"

export async function servePages(shell: Shell, diagnostics: Diagnostics) {
  useSystemNetworkSettings()
  const services = await createServices(shell, diagnostics)
  shell.app.onBeforeQuit(services.stop)
  registerIpc(shell, createHandlers(services))
  return services
}
