/** The commands that hand an address to the system browser and an entry to the file manager. */

import { posix } from "node:path"
import { pathToFileURL } from "node:url"
import type { Command } from "../programs.ts"

export function openCommand(platform: NodeJS.Platform, url: string): Command {
  if (platform === "win32") return { program: "rundll32.exe", args: ["url.dll,FileProtocolHandler", url] }
  return { program: platform === "darwin" ? "open" : "xdg-open", args: [url] }
}

/** To be tried in turn. `path` is absolute. */
export function revealCommands(platform: NodeJS.Platform, path: string): Command[] {
  if (platform === "win32") return [{ program: "explorer.exe", args: ["/select,", path] }]
  if (platform === "darwin") return [{ program: "open", args: ["-R", path] }]
  const service = "org.freedesktop.FileManager1"
  // A comma would end the item.
  const item = pathToFileURL(path, { windows: false }).href.replaceAll(",", "%2C")
  const call = ["/org/freedesktop/FileManager1", `${service}.ShowItems`, `array:string:${item}`, "string:"]
  return [
    { program: "dbus-send", args: ["--session", "--print-reply", `--dest=${service}`, ...call] },
    { program: "xdg-open", args: [posix.dirname(path)] },
  ]
}
