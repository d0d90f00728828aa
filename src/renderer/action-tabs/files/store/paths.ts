// Paths inside a project, as renames and moves change them.
import type { FileMove } from "../../../../bridge/records/files.ts"

export const isSameOrInside = (outer: string, path: string | undefined) =>
  path !== undefined && (path === outer || path.startsWith(`${outer}/`))

export const rebasePath = (path: string, from: string, to: string) =>
  isSameOrInside(from, path) ? to + path.slice(from.length) : path

/** The innermost move decides. */
export function applyMoves(path: string, moves: readonly FileMove[]) {
  const [move] = moves
    .filter(({ source }) => isSameOrInside(source, path))
    .sort((left, right) => right.source.length - left.source.length)
  return move ? rebasePath(path, move.source, move.target) : path
}

/** Empty for an entry of the root. */
export const parentPath = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")))

export const pathParts = (path: string) => path.split(/[\\/]/).filter(Boolean)
