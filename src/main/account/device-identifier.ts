// A stable identifier of this computer: a digest of the machine's own identifier, which never leaves the host, or else
// of a random one kept with the user's data. A source that can't be read just gives none.
import { execFile } from "node:child_process"
import { createHash, randomUUID } from "node:crypto"
import { readFile } from "node:fs/promises"
import { join, win32 } from "node:path"
import { promisify } from "node:util"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"

/**
 * The namespace is hashed along with the identifier, so the same text from the two sources gives
 * different digests. Changing either constant changes the fingerprint of hosts that use it.
 */
const RADAD_HOST_FINGERPRINT_NAMESPACE = "velto-host-v1"
const RADAD_INSTALLATION_FINGERPRINT_NAMESPACE = "velto-installation-v1"
const RADAD_INSTALLATION_IDENTIFIER_FILE = "installation-id"
const UUID_PATTERN = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

type Reader = () => Promise<string | undefined>
type Run = (tool: string, args: string[]) => Promise<string>

const nothing = () => undefined

/**
 * A tool that hangs is killed after two seconds; the rejection becomes "none" in
 * readMachineIdentifier.
 */
const runTool: Run = async (tool, args) =>
  (await promisify(execFile)(tool, args, { timeout: 2000, killSignal: "SIGKILL", windowsHide: true })).stdout

const readWindowsMachineGuid = async (run: Run) => {
  const tool = win32.join(process.env.SystemRoot || "C:\\Windows", "System32", "reg.exe")
  const output = await run(tool, ["query", "HKLM\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid"])
  // The dot stops before a carriage return, so a line ending in "ab-12\r\n" yields "ab-12".
  return /^[ \t]*MachineGuid[ \t]+REG_\w+[ \t]+(.+)$/im.exec(output)?.[1]
}

const readMacPlatformUUID = async (run: Run) => {
  const output = await run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"])
  return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(output)?.[1]
}

const readLinuxMachineId = () => readFile("/etc/machine-id", "utf8")

const readers: Partial<Record<NodeJS.Platform, (run: Run) => Promise<string | undefined>>> = {
  win32: readWindowsMachineGuid,
  darwin: readMacPlatformUUID,
  linux: readLinuxMachineId,
}

/**
 * A platform without a reader gives undefined without running anything.
 */
export const readMachineIdentifier = async (platform = process.platform, run = runTool) =>
  (await readers[platform]?.(run).catch(nothing))?.trim()

export const getInstallationIdentifier = async (userData: string) => {
  const file = join(userData, RADAD_INSTALLATION_IDENTIFIER_FILE)
  const stored = (await readFile(file, "utf8").catch(nothing))?.trim()
  if (stored && UUID_PATTERN.test(stored)) return stored.toLowerCase()
  const made = randomUUID()
  // When the write fails the new identifier is not returned, because the next start would make a
  // different one.
  return writeAtomic(file, made, { mode: 0o600 }).then(() => made, nothing)
}

const digest = (namespace: string, identifier: string | undefined) => {
  // Blank text counts as no identifier, which lets the caller fall back; "ABC\n" under the host
  // namespace is hashed as "velto-host-v1:abc".
  const normal = identifier?.trim().toLowerCase()
  return normal ? createHash("sha256").update(`${namespace}:${normal}`).digest("hex") : undefined
}

/** The result is computed once, also when it is none. */
export const createHostFingerprint = (readMachine: Reader, readInstallation: Reader): Reader => {
  // The installation identifier is read, and its file created if need be, only when the machine
  // gives none.
  const compute = async () =>
    digest(RADAD_HOST_FINGERPRINT_NAMESPACE, await readMachine()) ??
    digest(RADAD_INSTALLATION_FINGERPRINT_NAMESPACE, await readInstallation())
  let fingerprint: ReturnType<Reader> | undefined
  return () => {
    // The promise is kept rather than its value, so calls made before it settles join the same
    // computation.
    fingerprint ??= compute()
    return fingerprint
  }
}
