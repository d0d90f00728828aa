// The shell commands that start, watch and stop a workspace's server on its host. Secrets come on standard input and
// go into the environment: a command line can be read by every user there.
import { posix } from "node:path"
import { pathToFileURL } from "node:url"
import { SERVER_USERNAME } from "../../server/protocol.ts"
import { configWithVeltoPlugin } from "../../server/sidecar-env.ts"
import type { RemoteLayout } from "../connection/layout.ts"
import { shellQuote } from "../connection/quote.ts"
import { PROGRAM_FOLDER } from "./deploy.ts"

const SCRIPT = "remote-server.js"

export interface ServerPlace {
  readonly workspaceID: string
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
 * end is put together by the shell, so the shells that run these commands don't have it.
 */
const prelude = ({ workspaceID, layout }: ServerPlace) => `
id=${shellQuote(workspaceID)} pidfile=${shellQuote(layout.pidFile)} ready=${shellQuote(layout.readyFile)}
is_server() {
  line=$(tr '\\000' ' ' 2>/dev/null < "/proc/$1/cmdline" || ps -o args= -p "$1" 2>/dev/null)
  case \${line% } in */${SCRIPT}" --workspace=$id") ;; *) return 1 ;; esac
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

/** Reads the password, the token and the authentication content, and prints the server's process id. */
export function remoteStartCommand(launch: Launch) {
  const { layout, deployed } = launch
  const plugin = pathToFileURL(posix.join(deployed, "velto-dev-server-plugin.js"), { windows: false }).href
  const settings = Object.entries({
    RODEZARUR_OZIRUZ_IDI: layout.config,
    ZODEZIDEZ_SERVER_USERNAME: SERVER_USERNAME,
    ZODEZIDEZ_CLIENT: "desktop",
    ZODEZIDEZ_CONFIG_CONTENT: configWithVeltoPlugin(undefined, plugin, []),
    ZODEZIDEZ_GATEWAY_URL: launch.gatewayUrl,
    RADAD_READY_FILE: layout.readyFile,
    RADAD_TETHERED: launch.isTethered ? "1" : "",
  })
  return `${prelude(launch)}
IFS= read -r password && IFS= read -r token && IFS= read -r auth || exit 1
run=${shellQuote(layout.run)} lock=${shellQuote(layout.lockFolder)} log=${shellQuote(layout.logFile)}
(umask 077 && mkdir -p "$run") && chmod 700 "$run" || exit 1
${TAKE_LOCK}
${LIST_SUSPECTS}
for old in $(suspects) $(cat "$pidfile" 2>/dev/null); do stop_server "$old"; done
rm -f "$pidfile" "$ready" "$log"
cd ${shellQuote(launch.directory)} || exit 1
export ${settings.map(([name, value]) => `${name}=${shellQuote(value)}`).join(" ")}
export PATH="$PATH":${shellQuote(posix.join(deployed, PROGRAM_FOLDER))}
ZODEZIDEZ_SERVER_PASSWORD=$password ZODEZIDEZ_API_KEY=$token ZODEZIDEZ_AUTH_CONTENT=$auth \\
  nohup ${shellQuote(launch.runtime)} ${shellQuote(posix.join(deployed, SCRIPT))} "--workspace=$id" \\
  < /dev/null > "$log" 2>&1 &
printf %s "$!" > "$pidfile"
printf %s "$!"`
}

export const startInput = (password: string, token: string) =>
  `${password}\n${token}\n${JSON.stringify({ zodezidez: { type: "api", key: token } })}\n`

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
