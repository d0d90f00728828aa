// Finds the directory that a language server works on for a file: the nearest one that holds a marker, an entry of
// exactly that name.
import { dirname } from "node:path"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as Filesystem from "../../util/filesystem.ts"

/** Nothing means that the server has no business with the file. */
export type Root = (file: string, context: InstanceContext) => Promise<string | undefined>

const nearest = async (markers: ReadonlyArray<string>, file: string, { directory }: InstanceContext) => {
  const search = { targets: markers, start: dirname(file), stop: directory, opened: directory }
  for await (const marker of Filesystem.up(search)) {
    return dirname(marker)
  }
  return undefined
}

/** No root without a marker, nor where one of `exclude` lies on the way up. */
export const StrictNearestRoot =
  (include: ReadonlyArray<string>, exclude: ReadonlyArray<string> = []): Root =>
  async (file, context) =>
    (await nearest(exclude, file, context)) ? undefined : nearest(include, file, context)

/** The instance's directory where there is no marker. */
export const NearestRoot =
  (include: ReadonlyArray<string>, exclude: ReadonlyArray<string> = []): Root =>
  async (file, context) =>
    (await nearest(exclude, file, context)) ? undefined : ((await nearest(include, file, context)) ?? context.directory)

export const instanceDirectory: Root = async (_file, { directory }) => directory

export const firstRoot =
  (...roots: ReadonlyArray<Root>): Root =>
  async (file, context) => {
    for (const find of roots) {
      const root = await find(file, context)
      if (root) return root
    }
    return undefined
  }
