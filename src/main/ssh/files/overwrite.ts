// Saves over a file on the host in place, so that its mode, owner and links stay. The host does the writing, and only
// once it has every byte: a connection that is lost on the way leaves the old content or the new, never a mix.
import type { Connection } from "../connection/connection.ts"
import { exec } from "../connection/exec.ts"
import { shellQuote } from "../connection/quote.ts"

/** Long enough for a large file on a slow line. A dead connection is noticed sooner, by its keep-alive. */
const SAVE_TIMEOUT_MS = 30 * 60_000

/** Takes the content as its input. The file is cut only after the write: on a full disk the old content still fits. */
export const overwriteCommand = (path: string, size: number) => `
trap '' HUP TERM PIPE
file=${shellQuote(path)}
put() { cat "$1" 1<>"$file" && dd if=/dev/null of="$file" bs=1 seek=$(($(wc -c <"$1"))); }
aside=$(mktemp -d) || exit 1
trap 'rm -rf "$aside"' EXIT
cat >"$aside/new" && [ $(($(wc -c <"$aside/new"))) -eq ${size} ] && cat "$file" >"$aside/old" || exit 1
put "$aside/new" || { put "$aside/old"; exit 1; }`

/** False when the host refuses; the file is then as it was. */
export async function overwrite(connection: Connection, path: string, bytes: Buffer) {
  const command = overwriteCommand(path, bytes.length)
  return (await exec(connection, command, { input: bytes, timeoutMs: SAVE_TIMEOUT_MS })).exitCode === 0
}
