// The operations on projects for the selectors of the composer and the panels, which have no place for a failure.
import type { AppController } from "../../state/app/app-controller.ts"
import type { ProjectActions } from "./panel-props.ts"

export function projectActionsOf(chat: AppController): ProjectActions {
  const reporting =
    <Args extends unknown[]>(operation: (...args: Args) => unknown) =>
    async (...args: Args) => {
      try {
        await operation(...args)
      } catch (error) {
        chat.showServerError(error)
      }
    }
  return {
    addProject: reporting(() => chat.addProject()),
    pinProject: reporting(chat.pinProject),
    unpinProject: reporting(chat.unpinProject),
    removeProject: reporting(chat.removeProject),
  }
}
