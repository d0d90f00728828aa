// The name by which a host tells this installation's servers and files from those of the user's other computers.
import { createHash, randomUUID } from "node:crypto"
import { getInstallationIdentifier, readMachineIdentifier } from "../../account/device-identifier.ts"

/** Every user of the host can read it on a command line, so it is only a digest. */
export async function installationName(userData: string) {
  // A profile that was copied to another computer has the same identifier there.
  const [machine, stored] = await Promise.all([readMachineIdentifier(), getInstallationIdentifier(userData)])
  // When none can be stored, at least this run of the app knows its own.
  const identity = ["ssh", machine, stored ?? randomUUID()].join(":")
  return createHash("sha256").update(identity).digest("hex").slice(0, 16)
}
