// What a start needs to know of a host: its home, its kind, the builds that it has, and a Node that is new enough.
import type { Connection } from "../connection/connection.ts"
import { RUNTIME_MISSING } from "../connection/errors.ts"
import { exec } from "../connection/exec.ts"
import { OWN_FOLDER, remoteLayout } from "../connection/layout.ts"
import { shellQuote } from "../connection/quote.ts"
import type { SshWorkspaceRecord } from "../workspaces/record.ts"
import type { DeployTarget } from "./deploy.ts"

export const SYSTEM_NODES = ["/usr/local/bin/node", "/opt/homebrew/bin/node", "/usr/bin/node"]

/**
 * Prints the path and the version of the first Node from 22.16 on, and names those passed over on standard error. A
 * version manager's script may end the shell that loads it.
 */
const RUNTIME_SEARCH = `
managed=$(
  for init in "\${NVM_DIR:-$HOME/.nvm}/nvm.sh" "$HOME/.nvm/nvm.sh"; do
    if test -f "$init"; then NVM_DIR=\${init%/*}; . "$init" >/dev/null 2>&1; break; fi
  done
  command -v node
)
for candidate in "$managed" "$(command -v node)" "$HOME"/.nvm/versions/node/*/bin/node \\
  "$HOME/.volta/bin/node" "$HOME/.local/bin/node" "$HOME/.asdf/shims/node" ${SYSTEM_NODES.join(" ")}; do
  test -f "$candidate" && test -x "$candidate" && version=$("$candidate" --version 2>/dev/null) || continue
  case $version in
    v22.1[6-9].* | v22.[2-9][0-9].* | v2[3-9].* | v[3-9][0-9].* | v[1-9][0-9][0-9].*)
      printf '%s\\n%s\\n' "$candidate" "$version"
      exit 0 ;;
  esac
  printf '%s=%s ' "$candidate" "$version" >&2
done
exit 1`

const cleaned = (text: string) =>
  text
    .replace(/[\r\n\0]/g, " ")
    .replace(/[^\p{L}\p{N}\s./:_=-]/gu, "")
    .trim()
    .slice(0, 300)

export async function findRuntime(connection: Connection, record: SshWorkspaceRecord, signal: AbortSignal) {
  // In the project, where a version manager may choose another Node. A missing folder is the start command's to tell.
  const search = `cd ${shellQuote(record.remotePath)} 2>/dev/null${RUNTIME_SEARCH}`
  const { stdout, stderr } = await exec(connection, search, { signal })
  const runtime = /^(\/[^\r\n\0]*)\nv\d+\./.exec(stdout.toString())?.[1]
  if (runtime) return runtime
  const checked = cleaned(stderr.toString())
  throw new Error(RUNTIME_MISSING + (checked && ` Пользователь ${record.username}; проверено: ${checked}.`))
}

export async function surveyHost(
  connection: Connection,
  id: string,
  installation: string,
  signal: AbortSignal,
): Promise<DeployTarget> {
  const survey = `printf '%s\\n' "$HOME" "$(uname -sm)"; ls "$HOME/${OWN_FOLDER}/remote"`
  const { stdout } = await exec(connection, survey, { signal })
  const [home = "", system = "", ...builds] = stdout.toString().split("\n")
  return { layout: remoteLayout(home, id, installation), system, builds }
}
