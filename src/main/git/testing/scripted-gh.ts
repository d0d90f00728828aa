// A script that stands where GitHub's client is looked for. Put `folder` first on PATH.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"

export const DEVICE_URL = "https://github.com/login/device"

const WAITING_LOGIN = `echo '! First copy your one-time code: ABCD-1234' >&2
echo 'Open this URL to continue in your web browser: ${DEVICE_URL}' >&2
exec sleep 600`

/** `commands` are the bodies of shell code, by the client's first argument. */
export function scriptedGh(commands: Record<string, string> = {}, folder: string = temporaryFolder()) {
  const cases = Object.entries({ auth: WAITING_LOGIN, ...commands }).map(([name, body]) => `${name}) ${body};;`)
  const script = `#!/bin/sh\necho "$$ $*" >> "$0.calls"\ncase "$1" in\n${cases.join("\n")}\nesac\n`
  writeFiles(folder, { gh: script }, 0o755)
  const log = join(folder, "gh.calls")
  return {
    folder,
    calls: (command: string) =>
      [...(existsSync(log) ? readFileSync(log, "utf8") : "").matchAll(/^(\d+) (.*)$/gm)]
        .map(([, pid, args = ""]) => ({ pid: Number(pid), args }))
        .filter(({ args }) => args.startsWith(command)),
  }
}
