// The script that starts an installed app. It calls the app's Node by its path and leaves PATH alone, so the user's
// terminals and the agent's commands keep the user's own tools.

/** Left alone, the young generation grows to half of the host's memory, although its live objects stay as few. */
const NODE_FLAGS = "--max-semi-space-size=4"

// RADAD_BUILT_FILES is inherited from a terminal inside a checkout's app, and would name that checkout's builds.
const POSIX = `#!/bin/sh
# Starts Zodez Idez. A symbolic link to this file may lie anywhere.
launcher_file=$(readlink -f -- "$0") || exit
unset RADAD_BUILT_FILES
exec "\${launcher_file%/*}/runtime/node" ${NODE_FLAGS} "\${launcher_file%/*}/dist/host/main.js" "$@"
`

const WINDOWS = `@echo off
setlocal
set RADAD_BUILT_FILES=
"%~dp0runtime\\node.exe" ${NODE_FLAGS} "%~dp0dist\\host\\main.js" %*
`.replaceAll("\n", "\r\n")

export const launcherFor = (platform: NodeJS.Platform) =>
  platform === "win32" ? { name: "zodez-idez.cmd", text: WINDOWS } : { name: "zodez-idez", text: POSIX }
