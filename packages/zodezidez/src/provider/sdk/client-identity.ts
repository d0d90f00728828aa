// The headers by which a provider sees what kind of client a request comes from.
import { InstallationVersion } from "@zodezidez/core/installation/version"

interface Overrides {
  readonly client?: string | undefined
  readonly desktopVersion?: string | undefined
  readonly cliVersion?: string | undefined
}

const versionHeaders = { cli: "X-Velto-CLI-Version", desktop: "X-Velto-Desktop-Version" } as const

/**
 * Only the exact word "desktop" gives the desktop platform; all else counts as "cli". Overrides
 * come before the environment, and InstallationVersion fills in only for null or undefined, so an
 * empty version stays empty.
 */
export const veltoClientIdentity = (overrides: Overrides = {}) => {
  const { ZODEZIDEZ_CLIENT, RADAD_DESKTOP_VERSION } = process.env
  const platform = (overrides.client ?? ZODEZIDEZ_CLIENT) === "desktop" ? "desktop" : "cli"
  const version = platform === "desktop" ? (overrides.desktopVersion ?? RADAD_DESKTOP_VERSION) : overrides.cliVersion
  return { platform, versionHeader: versionHeaders[platform], version: version ?? InstallationVersion } as const
}

/**
 * Changes the given headers in place.
 */
export const applyVeltoClientHeaders = (
  headers: Headers,
  overrides: Overrides & { readonly instanceID?: string | undefined } = {},
) => {
  const { platform, versionHeader, version } = veltoClientIdentity(overrides)
  const instance = overrides.instanceID ?? process.env.RADAD_INSTANCE_ID
  headers.set("X-Velto-Platform", platform)
  // The caller's headers may already hold either version header. Without this step, one for the
  // CLI would go out beside the desktop's own.
  for (const name of Object.values(versionHeaders)) headers.delete(name)
  headers.set(versionHeader, version)
  if (platform === "desktop" && instance) headers.set("X-Velto-Instance-ID", instance)
}
