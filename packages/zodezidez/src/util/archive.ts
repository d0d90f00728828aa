// Unpacks ZIP archives with what the operating system brings along.
import { resolve } from "node:path"
import { expandArchive } from "@zodezidez/core/util/archive"
import * as Process from "./process.ts"

export const unzipCommand = (archive: string, destination: string, platform = process.platform) =>
  platform === "win32" ? expandArchive(archive, destination) : ["unzip", "-o", "-q", archive, "-d", destination]

/** Overwrites what is there. Fails when the archive can't be unpacked. */
export const extractZip = async (archive: string, destination: string) => {
  await Process.run(unzipCommand(resolve(archive), resolve(destination)))
}
