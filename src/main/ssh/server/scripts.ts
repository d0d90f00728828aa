// The shell commands that start, watch and stop a workspace's server on its host. Secrets go from standard input to
// standard input: every user there can read a command line, and the agent's commands the environment of their server.
import { posix } from "node:path"
import { pathToFileURL } from "node:url"
import { SERVER_USERNAME } from "../../server/protocol.ts"
import { configWithVeltoPlugin } from "../../server/sidecar-env.ts"
import type { RemoteLayout } from "../connection/layout.ts"
import { shellQuote } from "../connection/quote.ts"
import { PROGRAM_FOLDER } from "./deploy.ts"

const SCRIPT = "remote-server.js"

/** What the server reads from its standard input. */
export interface Secrets {
  readonly password: string
  readonly token: string
}

export interface ServerPlace {
  readonly workspaceID: string
  readonly installation: string
  readonly layout: RemoteLayout
}

export interface Launch extends ServerPlace {
  readonly directory: string
  readonly runtime: string
  readonly deployed: string
  /** As the host reaches it. */
  readonly gatewayUrl: string
  /** The gateway is a forwarded port, which the server must not outlive. */
  readonly isTethered: boolean
}

/**
 * A server is known by the end of its command line, never by a stored id alone, which may be a stranger's by now. That
 * end is put together by the shell, so the shells that run these commands don't have it. It names the installation too:
 * another computer may have a server for the same workspace, with turns under way.
 */
const prelude = ({ workspaceID, installation, layout }: ServerPlace) => `
id=${shellQuote(workspaceID)} installation=${shellQuote(installation)}
pidfile=${shellQuote(layout.pidFile)} ready=${shellQuote(layout.readyFile)}
is_server() {
  line=$(tr '\\000' ' ' 2>/dev/null < "/proc/$1/cmdline" || ps -o args= -p "$1" 2>/dev/null)
  case \${line% } in */${SCRIPT}" --installation=$installation --workspace=$id") ;; *) return 1 ;; esac
}
stop_server() {
  is_server "$1" && kill -s TERM "$1" 2>/dev/null || return 0
  deadline=$(($(date +%s) + 7))
  while is_server "$1"; do
    test "$(date +%s)" -lt $deadline || { kill -s KILL "$1" 2>/dev/null; return 0; }
    sleep 0.05
  done
}`

/** Waits 20 seconds at most. A lock is broken when its holder is dead, or when it is more than a minute old. */
const TAKE_LOCK = `
deadline=$(($(date +%s) + 20))
until mkdir "$lock" 2>/dev/null; do
  test "$(date +%s)" -lt $deadline || { echo "запуск занят другим процессом" >&2; exit 1; }
  holder=$(cat "$lock/pid" 2>/dev/null)
  if { test -n "$holder" && ! kill -0 "$holder" 2>/dev/null; } || test -n "$(find "$lock" -prune -mmin +1 2>/dev/null)"
  then rm -rf "$lock"
  else sleep 0.1
  fi
done
trap 'rm -rf "$lock"' EXIT
trap 'exit 1' HUP TERM
printf %s "$$" > "$lock/pid"`

/** The processes whose command line names the workspace. Where there is a /proc, it is much quicker than `ps`. */
const LIST_SUSPECTS = `
suspects() {
  if test -r /proc/self/cmdline
  then grep -l -s -F -e "--workspace=$id" /proc/[0-9]*/cmdline | cut -d / -f 3
  else ps -A -o pid= -o args= | grep -F -e "--workspace=$id" | sed 's/^ *//; s/ .*//'
  fi
}`

/**
 * Reads the secrets, and prints the server's process id. A variable of the user's own that is exported, or `set -a`,
 * would take them into the environment.
 */
export function remoteStartCommand(launch: Launch) {
  const { layout, deployed, runtime } = launch
  const plugin = pathToFileURL(posix.join(deployed, "velto-dev-server-plugin.js"), { windows: false }).href
  const settings = Object.entries({
    RODEZARUR_OZIRUZ_IDI: layout.config,
    ZODEZIDEZ_SKILL_FOLDER: layout.skills,
    ZODEZIDEZ_SERVER_USERNAME: SERVER_USERNAME,
    ZODEZIDEZ_CLIENT: "desktop",
    ZODEZIDEZ_CONFIG_CONTENT: configWithVeltoPlugin(undefined, plugin, []),
    ZODEZIDEZ_GATEWAY_URL: launch.gatewayUrl,
    RADAD_READY_FILE: layout.readyFile,
    RADAD_TETHERED: launch.isTethered ? "1" : "",
  })
  return `${prelude(launch)}
set +a
unset secrets
IFS= read -r secrets || exit 1
run=${shellQuote(layout.run)} lock=${shellQuote(layout.lockFolder)} log=${shellQuote(layout.logFile)}
(umask 077 && mkdir -p "$run" ${shellQuote(layout.config)}) && chmod 700 "$run" || exit 1
chmod 700 ${shellQuote(layout.folder)}
${TAKE_LOCK}
${LIST_SUSPECTS}
for old in $(suspects) $(cat "$pidfile" 2>/dev/null); do stop_server "$old"; done
rm -f "$pidfile" "$ready" "$log"
cd ${shellQuote(launch.directory)} || exit 1
export ${settings.map(([name, value]) => `${name}=${shellQuote(value)}`).join(" ")}
export PATH="$PATH":${shellQuote(`${posix.join(deployed, PROGRAM_FOLDER)}:${posix.dirname(runtime)}`)}
cat << end | nohup ${shellQuote(runtime)} ${shellQuote(posix.join(deployed, SCRIPT))} \\
  "--installation=$installation" "--workspace=$id" > "$log" 2>&1 &
$secrets
end
printf %s "$!" > "$pidfile"
printf %s "$!"`
}

export const startInput = (secrets: Secrets) => `${JSON.stringify(secrets)}\n`

/** Prints the port as soon as the server has one, and nothing when the server ends first. */
export const remotePortCommand = ({ layout }: ServerPlace, pid: string) => `
ready=${shellQuote(layout.readyFile)}
while test ! -s "$ready" && kill -0 ${shellQuote(pid)} 2>/dev/null; do
  read -r state 2>/dev/null < /proc/${shellQuote(pid)}/stat
  case $state in *") Z "*) break ;; esac
  sleep 0.02
done
cat -- "$ready"`

const healthScript = (port: number, timeoutMs: number) => `
const authorization = require("fs").readFileSync(0, "utf8")
const options = { host: "127.0.0.1", port: ${port}, path: "/global/health", headers: { authorization }, timeout: 3000 }
const again = () => setTimeout(check, 100)
function check() {
  const request = require("http").get(options, (response) => {
    if (response.statusCode < 300 || response.statusCode === 401) process.exit(0)
    response.resume()
    again()
  })
  request.on("timeout", () => request.destroy()).on("error", again)
}
setTimeout(() => process.exit(1), ${timeoutMs})
check()`

/** Reads the value of the Authorization header. */
export const remoteHealthCommand = ({ directory, runtime }: Launch, port: number, timeoutMs: number) =>
  `cd ${shellQuote(directory)} && ${shellQuote(runtime)} -e ${shellQuote(healthScript(port, timeoutMs))}`

/** The run files may belong to a later start by now, perhaps of another desktop. */
export const remoteStopCommand = (place: ServerPlace, pid: string) => `${prelude(place)}
stop_server ${shellQuote(pid)}
test "$(cat "$pidfile" 2>/dev/null)" != ${shellQuote(pid)} || rm -f "$pidfile" "$ready"`

export const remoteLogCommand = ({ logFile }: RemoteLayout) => `tail -n 80 ${shellQuote(logFile)}`
