// What this build is. The build puts the constants in; a checkout that runs from source has none.
declare const ZODEZIDEZ_VERSION: string | undefined
declare const ZODEZIDEZ_CHANNEL: string | undefined

export const InstallationVersion = typeof ZODEZIDEZ_VERSION === "string" ? ZODEZIDEZ_VERSION : "local"
/** Empty in the desktop build too. The database file is named after it: another channel starts without the chats. */
export const InstallationChannel = typeof ZODEZIDEZ_CHANNEL === "string" ? ZODEZIDEZ_CHANNEL : ""
export const InstallationLocal = InstallationChannel === "local"
