// The channels about the app itself: what it is, its updates and its window.
import type { Platform } from "../../../bridge/records/app.ts"
import type { Shell } from "../../shell/contract.ts"
import type { Updates } from "../../updates/updates.ts"
import { defaultDirectory } from "../../util/default-directory.ts"
import type { Handlers } from "../handler.ts"

/**
 * The arrows drop the context and any arguments that the page sends, so no channel here needs a
 * validator. They also call each method on its own object, which keeps `this` intact. The
 * platform's type is asserted, not checked.
 */
export const appHandlers = ({ shell: { app, window }, updates }: { shell: Shell; updates: Updates }) =>
  ({
    "app:version": () => app.version,
    "app:platform": () => app.platform as Platform,
    "app:default-directory": () => defaultDirectory({ packaged: app.isPackaged, root: app.paths.root }),

    "app:update-status": () => updates.getUpdateStatus(),
    "app:download-update": () => updates.downloadUpdate(),
    "app:install-update": () => updates.installUpdate(),

    "window:minimize": () => window.minimize(),
    "window:toggle-maximize": () => window.toggleMaximize(),
    "window:close": () => window.close(),
  }) satisfies Handlers
