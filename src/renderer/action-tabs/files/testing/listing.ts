// Listings for tests, from paths. That of a directory ends in a slash.
import type { ProjectFileEntry } from "../../../../bridge/records/files.ts"
import { pathParts } from "../store/paths.ts"

export const listing = (...paths: string[]) =>
  paths.map((path): ProjectFileEntry => {
    const parts = pathParts(path)
    return { name: parts.at(-1)!, path: parts.join("/"), type: path.endsWith("/") ? "directory" : "file" }
  })
