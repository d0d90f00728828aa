// Where the desktop keeps its own files on a host: all under one folder of the SSH user's home.
import { posix } from "node:path"
import type { Connection } from "./connection.ts"
import { exec } from "./exec.ts"

export const OWN_FOLDER = ".velto-code"

export type RemoteLayout = ReturnType<typeof remoteLayout>

export function remoteLayout(printedHome: string, workspaceID: string, installation: string) {
  const home = printedHome.trim()
  if (!home.startsWith("/")) throw new Error("Не удалось определить домашнюю папку SSH-пользователя")
  const own = (...names: string[]) => posix.join(home, OWN_FOLDER, ...names)
  return {
    /** Only its owner may enter it: the configuration holds keys. */
    folder: own(),
    /** A folder for each build of the server, shared by the user's workspaces. */
    builds: own("remote"),
    /** The server's global configuration, shared by the user's computers. */
    config: own("config", workspaceID),
    /** The copy of this computer's global skills. */
    skills: own("skills", installation, workspaceID),
    /** Closed to others by itself too: whoever writes a port there is sent the server's password. */
    run: own("run", installation),
    lockFolder: own("run", installation, `${workspaceID}.lock`),
    pidFile: own("run", installation, `${workspaceID}.pid`),
    readyFile: own("run", installation, `${workspaceID}.ready`),
    logFile: own("run", installation, `${workspaceID}.log`),
  }
}

/** Asks the shell: SFTP may have another idea of the home. */
export const findLayout = async (connection: Connection, workspaceID: string, installation: string) =>
  remoteLayout((await exec(connection, 'printf %s "$HOME"')).stdout.toString(), workspaceID, installation)
