// Hands the configured references to their registry.
import { Effect } from "effect"
import * as Config from "../../config.ts"
import * as Global from "../../global.ts"
import * as Location from "../../location.ts"
import { define } from "../../plugin/define.ts"
import type * as Reference from "../../reference.ts"
import type { Entry } from "../reference.ts"
import { baseOf, localPath } from "./paths.ts"

/**
 * An alias needs at least one character and may hold no slash, white space, backtick or comma:
 * "docs" passes, "my docs" and "a/b" do not.
 */
export const validAlias = (alias: string) => /^[^/\s`,]+$/.test(alias)

/**
 * Text is first turned into an object and passed through once more: "./docs" becomes a local
 * source, "owner/repo" a Git one.
 */
const toSource = (entry: Entry, base: string, home: string): Reference.Source => {
  if (typeof entry === "string")
    return toSource(/^[./~]/.test(entry) ? { path: entry } : { repository: entry }, base, home)
  // `path` follows the spread so that the resolved path replaces the written one.
  return "path" in entry
    ? { type: "local", ...entry, path: localPath(entry.path, base, home) }
    : { type: "git", ...entry }
}

export const ConfigReferencePlugin = define({
  id: "core/config-reference",
  effect: Effect.fnUntraced(function* (host) {
    const entries = yield* (yield* Config.Service).entries()
    const { directory } = yield* Location.Service
    const { home } = yield* Global.Service
    yield* host.reference.transform((draft) => {
      for (const document of entries.filter((entry) => entry.type === "document")) {
        for (const [alias, entry] of Object.entries(document.info.references ?? {})) {
          // An invalid alias is passed over silently. Relative paths start from the folder of the
          // document that names them.
          if (validAlias(alias)) draft.add(alias, toSource(entry, baseOf(document, directory), home))
        }
      }
    })
  }),
})
