// The places that the window has shown, for "Назад" and "Вперёд".
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"

export interface Place {
  workspace: WorkspaceTarget
  /** Empty for a new chat. */
  sessionID: string
  directory: string
}

export interface History {
  places: readonly Place[]
  index: number
}

export type Direction = -1 | 1

const maxPlaces = 100

export const emptyHistory: History = { places: [], index: -1 }

const samePlace = (left: Place, right: Place) =>
  left.sessionID === right.sessionID &&
  left.directory === right.directory &&
  sameWorkspace(left.workspace, right.workspace)

/** Answers the very same history when the window already stands there, or stands nowhere yet. */
export function visit(history: History, place: Place): History {
  const current = history.places[history.index]
  if ((!place.sessionID && !place.directory) || (current && samePlace(current, place))) return history
  const places = [...history.places.slice(0, history.index + 1), place].slice(-maxPlaces)
  return { places, index: places.length - 1 }
}

/** The position of the nearest place in that direction that still exists. */
export function nearest({ places, index }: History, direction: Direction, exists: (place: Place) => boolean) {
  for (let at = index + direction; places[at]; at += direction) if (exists(places[at]!)) return at
  return undefined
}
