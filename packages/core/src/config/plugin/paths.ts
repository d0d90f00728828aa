// How paths are read that a configuration names.
import { dirname, isAbsolute, join, resolve } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Document } from "../../config.ts"

/** The folder of a document's file; for one that has no file, that of the location. */
export const baseOf = ({ path }: Document, directory: string) => (path ? dirname(path) : directory)

export const localPath = (path: string, base: string, home: string) =>
  AbsolutePath.make(path.startsWith("~/") ? join(home, path.slice(2)) : isAbsolute(path) ? path : resolve(base, path))
