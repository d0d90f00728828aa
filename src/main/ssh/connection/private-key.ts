// Says why the SSH library can't use a private key. The library itself says it in English.
import type { ConnectConfig, utils } from "ssh2"

const MISSING_PASSPHRASE = "Ключ защищён паролем. Укажите пароль ключа."
const WRONG_PASSPHRASE = "Неверный пароль ключа."
const UNUSABLE = "В выбранном файле нет приватного ключа, который подходит для входа по SSH."

export class PrivateKeyError extends Error {}

/** `failure` is what the library has thrown for these settings. */
export function privateKeyProblem(failure: string, { parseKey }: typeof utils, settings: ConnectConfig) {
  const { privateKey = "", passphrase } = settings
  // Parsed without a passphrase, an encrypted key is named as such.
  const isEncrypted = /no passphrase given/.test(String(parseKey(privateKey)))
  if (isEncrypted && !passphrase) return MISSING_PASSPHRASE
  return isEncrypted && /bad passphrase|unable to authenticate/i.test(failure) ? WRONG_PASSPHRASE : UNUSABLE
}
