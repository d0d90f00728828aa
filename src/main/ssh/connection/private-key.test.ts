import { generateKeyPairSync, verify } from "node:crypto"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import ssh2 from "ssh2"
import { expect, it } from "vitest"
import { readPrivateKey } from "./private-key.ts"

const pairs = {
  rsa: generateKeyPairSync("rsa", { modulusLength: 2048 }),
  ed25519: generateKeyPairSync("ed25519"),
}
const data = Buffer.from("signed")

it.each(["rsa", "ed25519"] as const)("an encrypted PKCS#8 key of type %s signs in the library", async (type) => {
  const { privateKey, publicKey } = pairs[type]
  const key = privateKey.export({ type: "pkcs8", format: "pem", cipher: "aes-256-cbc", passphrase: "phrase" })
  const parsed = ssh2.utils.parseKey(await readPrivateKey(join(temporaryFolder({ key: String(key) }), "key"), "phrase"))
  if (parsed instanceof Error) throw parsed
  expect(verify(type === "rsa" ? "sha1" : null, data, publicKey, parsed.sign(data))).toBe(true)
})

it.each([
  ["missing", "Файл с приватным ключом не найден"],
  ["", "выбрана папка"],
])("says what is wrong with the path of the file %j", (name, message) =>
  expect(readPrivateKey(join(temporaryFolder(), name))).rejects.toThrow(message),
)
