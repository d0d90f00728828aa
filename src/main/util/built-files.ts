// Where the host finds what was built beside it: the page, the agent server and the scripts for pages.
import { join } from "node:path"

export interface BuiltFiles {
  /** The application's own folder; in a development build, the checkout. */
  readonly root: string
  readonly page: string
  readonly server: string
  readonly bridgeScript: string
  readonly annotationScript: string
}

// Bundled, this module lies in `dist/host`.
const ownRoot = join(import.meta.dirname, import.meta.filename.endsWith(".ts") ? "../../.." : "../..")

/** `npm start` and the tests name builds that stay as they are while the app runs; else those in `dist` count. */
export const builtFiles = (named = process.env.RADAD_BUILT_FILES): BuiltFiles => {
  const folders: Partial<Record<"root" | "host" | "page" | "server", string>> = named ? JSON.parse(named) : {}
  const root = folders.root ?? ownRoot
  const folder = (target: "host" | "page" | "server") => folders[target] ?? join(root, "dist", target)
  return {
    root,
    page: folder("page"),
    server: folder("server"),
    bridgeScript: join(folder("host"), "bridge.js"),
    annotationScript: join(folder("host"), "annotation.js"),
  }
}
