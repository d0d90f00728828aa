// The user's public SSH keys, and adding one to the GitHub account. A key's path never leaves the host.
import { readdir, readFile, realpath } from "node:fs/promises"
import { join } from "node:path"
import type { SshKeyUploadRequest, SshPublicKey } from "../../../bridge/records/git.ts"
import { hasGitHubCli, NO_CLI, runGitHubCli } from "./cli.ts"

const MAX_KEY_LENGTH = 16_384
const MAX_TITLE_LENGTH = 120
const KEY_TYPES = [
  "ssh-ed25519",
  "ssh-rsa",
  "ecdsa-sha2-nistp256",
  "ecdsa-sha2-nistp384",
  "ecdsa-sha2-nistp521",
  "sk-ssh-ed25519@openssh.com",
  "sk-ecdsa-sha2-nistp256@openssh.com",
]

/**
 * Words may be parted by any white space and are joined again with single spaces: "ssh-rsa AAAA me
 * laptop" gets the comment "me laptop". The file name serves as the id, since a folder holds it
 * once. Empty text has no known type and gives undefined, which is how an unreadable file drops
 * out.
 */
function sshPublicKey(name: string, text: string): SshPublicKey | undefined {
  if (text.length > MAX_KEY_LENGTH) return undefined
  const words = text.trim().split(/\s+/)
  const [type = "", value = "", ...comment] = words
  if (!KEY_TYPES.includes(type) || !/^[A-Za-z\d+/=]+$/.test(value)) return undefined
  return { id: name, name, type, comment: comment.join(" "), publicKey: words.join(" ") }
}

/** A link is no key file: it may lead anywhere. What cannot be read is not offered. */
async function listSshPublicKeysWithPaths(home: string) {
  // The folder itself may be a link and is resolved; the links refused are those among its
  // entries, for which isFile() is false.
  const folder = await realpath(join(home, ".ssh")).catch(() => undefined)
  if (!folder) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const files = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".pub"))
  const keys = files.map(async ({ name }) => {
    const path = join(folder, name)
    const key = sshPublicKey(name, await readFile(path, "utf8").catch(() => ""))
    return key ? [{ key, path }] : []
  })
  return (await Promise.all(keys)).flat()
}

export const listSshPublicKeys = async (home: string) => (await listSshPublicKeysWithPaths(home)).map(({ key }) => key)

function gitHubKeyTitle(given: string, key: SshPublicKey) {
  // Trimmed before it is measured, so outer blanks don't count towards the limit. A title of
  // blanks alone becomes empty and gives way to the file name.
  const title = given.trim().replace(/[\r\n]+/g, " ")
  if (title.length > MAX_TITLE_LENGTH) throw new Error("Название ключа не должно быть длиннее 120 символов")
  return title || `Zodez Idez · ${key.name}`
}

export async function uploadSshPublicKey(home: string, request: SshKeyUploadRequest) {
  // The request's id is only compared with a fresh listing, so the path given to the client comes
  // from the folder read here.
  const found = (await listSshPublicKeysWithPaths(home)).find(({ key }) => key.id === request.keyID)
  if (!found) throw new Error("Публичный SSH-ключ не найден")
  const title = gitHubKeyTitle(request.title, found.key)
  // Asked beforehand because a missing client and a failed command both come back as undefined.
  // Empty output is a success, hence the comparison with undefined below.
  if (!(await hasGitHubCli())) throw new Error(NO_CLI)
  const output = await runGitHubCli("ssh-key", "add", found.path, "--title", title)
  if (output === undefined) throw new Error("Не удалось добавить ключ в GitHub. Проверьте вход в GitHub CLI.")
}
