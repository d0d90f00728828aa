// Names the sources of skills: the folder that the starting program gave, two folders of each configuration directory,
// then the configured paths and addresses.
import { Effect } from "effect"
import * as Config from "../../config.ts"
import { Flag } from "../../flag/flag.ts"
import * as Global from "../../global.ts"
import * as Location from "../../location.ts"
import { define } from "../../plugin/define.ts"
import { isWebAddress } from "../../util/web-address.ts"
import { localPath } from "./paths.ts"

export const ConfigSkillPlugin = define({
  id: "config-skill",
  effect: Effect.fnUntraced(function* (host) {
    const entries = yield* (yield* Config.Service).entries()
    const { directory } = yield* Location.Service
    const { home } = yield* Global.Service
    yield* host.skill.transform((draft) => {
      // A relative path starts from `base`, and one that begins with "~/" from the home folder.
      const addFolder = (path: string, base: string) =>
        draft.source({ type: "directory", path: localPath(path, base, home) })
      if (Flag.ZODEZIDEZ_SKILL_FOLDER) addFolder(Flag.ZODEZIDEZ_SKILL_FOLDER, directory)
      for (const { path } of entries.filter((entry) => entry.type === "directory")) {
        // Both spellings are named without a look at whether the folders exist.
        addFolder("skill", path)
        addFolder("skills", path)
      }
      // Relative paths here start from the location's directory, not from the document's folder:
      // "team/skills" in "/work/app" means "/work/app/team/skills".
      for (const text of Config.all(entries, "skills").flat()) {
        // Addresses are sorted out first, because `localPath` would take one for a relative path.
        if (isWebAddress(text)) draft.source({ type: "url", url: text })
        else addFolder(text, directory)
      }
    })
  }),
})
