// What an agent, mode or command is called: its file's path below the folder for its kind, without the extension.
import { basename, extname } from "node:path"

/** The path without the first prefix that it begins with; nothing when it begins with none. */
export const stripPrefix = (path: string, prefixes: ReadonlyArray<string>) => {
  const slashed = path.replaceAll("\\", "/")
  const prefix = prefixes.find((each) => slashed.startsWith(each))
  return prefix === undefined ? undefined : slashed.slice(prefix.length)
}

export const configEntryNameFromPath = (path: string, prefixes: ReadonlyArray<string>) => {
  const name = stripPrefix(path, prefixes) ?? basename(path)
  return name.slice(0, name.length - extname(name).length)
}
