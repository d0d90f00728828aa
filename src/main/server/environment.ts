// The environment in which the host starts the local server's child: its own, over that of the user's login shell.
import { dirname } from "node:path"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { canonicalGlobalConfigDirectory } from "../util/config-directory.ts"

export interface EnvironmentSources {
  readonly platform: NodeJS.Platform
  readonly host: NodeJS.ProcessEnv
  readonly loginShell: NodeJS.ProcessEnv | undefined
  readonly version: string
  readonly gatewayUrl: string
  readonly profileFolder: string
  readonly deviceID: string | undefined
  /** Goes last on the search path, so that the user's own `rg` comes first. */
  readonly ripgrepFolder: string | undefined
}

const clean = (variables: NodeJS.ProcessEnv, platform: NodeJS.Platform) => {
  const cleaned = childEnvironment(variables)
  for (const name of ["RADAD_INSTANCE_ID", "RADAD_BUILT_FILES", "DEBUG"]) delete cleaned[name]
  if (platform === "linux") delete cleaned.LD_PRELOAD
  return cleaned
}

export const sidecarEnvironment = (sources: EnvironmentSources) => {
  const { platform, host, loginShell = {}, deviceID, ripgrepFolder } = sources
  const env: Record<string, string> = {
    ...clean(loginShell, platform),
    ...clean(host, platform),
    RODEZARUR_OZIRUZ_IDI: canonicalGlobalConfigDirectory(host, platform),
    RADAD_DESKTOP_VERSION: sources.version,
    ZODEZIDEZ_GATEWAY_URL: sources.gatewayUrl,
    ZODEZIDEZ_PROFILE_FOLDER: sources.profileFolder,
    ...(deviceID && { RADAD_INSTANCE_ID: deviceID }),
  }
  if (ripgrepFolder) {
    const windows = platform === "win32"
    const name = (windows && Object.keys(env).find((name) => name.toUpperCase() === "PATH")) || "PATH"
    env[name] = [env[name], ripgrepFolder].filter(Boolean).join(windows ? ";" : ":")
  }
  return env
}

/** None where the package has no binary for this machine: importing it then throws. */
export const findRipgrepFolder = () =>
  import("@vscode/ripgrep").then(
    ({ rgPath }) => dirname(rgPath),
    () => undefined,
  )
