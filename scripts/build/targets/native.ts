// The packages that load binaries from their own folders. No bundle holds them; the app's package has them beside it.

/** Without them the server still converses; it resizes no image, opens no terminal and watches no file. */
export const nativeInServer = ["@lydell/node-pty", "@parcel/watcher", "@vscode/ripgrep", "sharp"]

export const nativePackages = [...nativeInServer, "@napi-rs/keyring", "ssh2"]
