// From a path that the page sent to a place on the local disk, and whether that place belongs to the project.
import type { Stats } from "node:fs"
import { basename, dirname, join, relative, resolve, sep } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import { isTaken, realPathOf, statOf } from "./disk.ts"

export const projectRoot = async (directory: string) => (directory.trim() ? realPathOf(directory) : undefined)

export const answerPath = (root: string, path: string) => relative(root, path).replaceAll(sep, "/")

/** Either separator will do, but where a name really has a backslash in it, that entry is meant. */
async function joinedPath(root: string, path: string) {
  const literal = resolve(root, path)
  return !path.includes("\\") || (await isTaken(literal)) ? literal : resolve(root, path.replaceAll("\\", "/"))
}

export interface Place {
  readonly root: string
  /** As it was asked for, links left as they are. */
  readonly joined: string
  /** Where it leads. */
  readonly real: string
  /** Of what it leads to. */
  readonly stats: Stats
}

export type Location = Place | "missing" | "outside"

export async function locate(root: string | undefined, path: string): Promise<Location> {
  if (!root) return "missing"
  const joined = await joinedPath(root, path)
  const real = await realPathOf(joined)
  if (!real) return "missing"
  if (!contains(root, real)) return "outside"
  const stats = await statOf(real)
  return stats ? { root, joined, real, stats } : "missing"
}

export const isPlace = (location: Location) => typeof location === "object"

export async function locateFolder(root: string | undefined, path: string) {
  const place = await locate(root, path)
  return isPlace(place) && place.stats.isDirectory() ? place : undefined
}

/**
 * The entry itself, which may be a link, under the real path of its folder. Nothing when that folder is not the
 * project's: a link out there may well lead back in.
 */
export async function ownPath({ root, joined }: Place) {
  const folder = await realPathOf(dirname(joined))
  return folder && contains(root, joined) && contains(root, folder) ? join(folder, basename(joined)) : undefined
}
