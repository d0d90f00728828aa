// Puts the two built-in commands, "init" and "review", into the registry of a location.
import { Effect } from "effect"
import * as Location from "../location.ts"
import { initialize, review } from "./command/templates.ts"
import { define } from "./define.ts"

export const CommandPlugin = define({
  id: "command",
  effect: Effect.fnUntraced(function* (host) {
    const { project } = yield* Location.Service
    yield* host.command.transform((draft) => {
      draft.update("init", (command) => Object.assign(command, initialize(project.directory)))
      draft.update("review", (command) => Object.assign(command, review))
    })
  }),
})
