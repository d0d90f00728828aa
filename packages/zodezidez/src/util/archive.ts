// Unpacks ZIP archives with what the operating system brings along.
import { resolve } from "node:path"
import * as Process from "./process.ts"

const quote = (path: string) => `'${path.replaceAll("'", "''")}'`

export const unzipCommand = (archive: string, destination: string, platform = process.platform) =>
  platform === "win32"
    ? [
        "powershell",
        "-NoProfile",
        "-NonInteractive",
        "-Command",
        `$global:ProgressPreference = 'SilentlyContinue'; Expand-Archive -LiteralPath ${quote(archive)} -DestinationPath ${quote(destination)} -Force`,
      ]
    : ["unzip", "-o", "-q", archive, "-d", destination]

/** Overwrites what is there. Fails when the archive can't be unpacked. */
export const extractZip = async (archive: string, destination: string) => {
  await Process.run(unzipCommand(resolve(archive), resolve(destination)))
}
