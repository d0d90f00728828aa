// The names and versions under which the program is published.
import { InstallationChannel, InstallationLocal, InstallationVersion } from "@zodezidez/core/installation/version"
import { Schema } from "effect"
import major from "semver/functions/major.js"
import minor from "semver/functions/minor.js"

export const NPM_PACKAGE = "@velto-code/cli"
/** The name at Homebrew, Scoop and Chocolatey. */
export const PACKAGE = "zodezidez"
export const TAP = "velto/tap"
export const TAP_FORMULA = `${TAP}/${PACKAGE}`

/** What may be handed to an installer. With other characters it could name a foreign package, a file or an option. */
export const Version = Schema.String.check(Schema.isPattern(/^[a-z\d][a-z\d.+-]*$/i))
export const isVersion = Schema.is(Version)

export const userAgent = (client = "cli") => `zodezidez/${InstallationChannel}/${InstallationVersion}/${client}`
export const USER_AGENT = userAgent()

export const isPreview = () => InstallationChannel !== "latest"
export const isLocal = () => InstallationLocal

export type ReleaseType = "major" | "minor" | "patch"

export const getReleaseType = (current: string, latest: string): ReleaseType => {
  if (major(latest) > major(current)) return "major"
  return minor(latest) > minor(current) ? "minor" : "patch"
}
