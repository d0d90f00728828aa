// Reads a private key for the SSH library, and says why one can't be used. The library itself says it in English.
import { createPrivateKey, type KeyObject } from "node:crypto"
import { readFile } from "node:fs/promises"
import type { ConnectConfig, utils } from "ssh2"
import { openSshKey } from "./openssh-key.ts"

const MISSING_PASSPHRASE = "Ключ защищён паролем. Укажите пароль ключа."
const WRONG_PASSPHRASE = "Неверный пароль ключа."
const UNUSABLE = "В выбранном файле нет приватного ключа, который подходит для входа по SSH."

const FILE_FAULTS: Readonly<Record<string, string>> = {
  ENOENT: "Файл с приватным ключом не найден",
  EISDIR: "Вместо приватного ключа выбрана папка",
  EACCES: "Нет доступа к файлу с приватным ключом",
}

/** What other programs write, such as OpenSSL. */
const PKCS8 = /^-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/m

export class PrivateKeyError extends Error {}

/** The library takes elliptic and RSA keys in their old forms, and Ed25519 in that of OpenSSH alone. */
function inKnownForm(key: KeyObject) {
  if (key.asymmetricKeyType === "rsa") return key.export({ type: "pkcs1", format: "pem" })
  if (key.asymmetricKeyType === "ec") return key.export({ type: "sec1", format: "pem" })
  return openSshKey(key)
}

/** A key that can't be read is answered as it is: the library fails on it, and is then asked why. */
export async function readPrivateKey(path: string, passphrase?: string) {
  const bytes = await readFile(path).catch((cause: NodeJS.ErrnoException) => {
    const fault = FILE_FAULTS[cause.code ?? ""] ?? "Не удалось прочитать файл с приватным ключом"
    throw new Error(`${fault}: ${path}. Укажите другой файл в настройках подключения.`, { cause })
  })
  if (!PKCS8.test(bytes.toString("latin1"))) return bytes
  try {
    return inKnownForm(createPrivateKey({ key: bytes, ...(passphrase && { passphrase }) }))
  } catch {
    return bytes
  }
}

/** `failure` is what the library has thrown for these settings. */
export function privateKeyProblem(failure: string, { parseKey }: typeof utils, settings: ConnectConfig) {
  const { privateKey = "", passphrase } = settings
  const [, isEncryptedPkcs8] = PKCS8.exec(privateKey.toString()) ?? []
  // Parsed without a passphrase, an encrypted key is named as such.
  const isEncrypted = isEncryptedPkcs8 || /no passphrase given/.test(String(parseKey(privateKey)))
  if (isEncrypted && !passphrase) return MISSING_PASSPHRASE
  const isWrong = isEncryptedPkcs8 || /bad passphrase|unable to authenticate/i.test(failure)
  return isEncrypted && isWrong ? WRONG_PASSPHRASE : UNUSABLE
}
