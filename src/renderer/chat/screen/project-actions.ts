// The operations on projects for the selectors of the composer and the panels, which have no place for a failure.
import type { AppController } from "../../state/app/app-controller.ts"
import type { ProjectActions } from "./panel-props.ts"

/** Wraps an operation so that its failure is shown and does not reach the caller. */
export const reportingTo =
  (app: AppController) =>
  <Args extends unknown[]>(operation: (...args: Args) => void | Promise<void>) =>
  (...args: Args) =>
    Promise.try(operation, ...args).catch(app.showServerError)

export function projectActionsOf(chat: AppController): ProjectActions {
  const reported = reportingTo(chat)
  return {
    addProject: reported(chat.addProject),
    pinProject: reported(chat.pinProject),
    unpinProject: reported(chat.unpinProject),
    removeProject: reported(chat.removeProject),
  }
}
