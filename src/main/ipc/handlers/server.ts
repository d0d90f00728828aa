// The channel by which the page has the local agent server started before it needs it.
import type { LocalServer } from "../../server/local-server.ts"
import type { Handlers } from "../handler.ts"

export const serverHandlers = ({ localServer }: { localServer: LocalServer }) =>
  ({
    "server:ensure-ready": async ({ page }) => ({ url: (await localServer.ensureLocalServer(page)).url }),
  }) satisfies Handlers
