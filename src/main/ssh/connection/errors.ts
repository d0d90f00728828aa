// The ways in which work over SSH fails, and what the user reads about a failed connection.

export const RUNTIME_MISSING = "Для запуска ZodezIdez на SSH-сервере нужен Node.js версии 22.16 или новее."
export const CANCELLED = "SSH-операция отменена"
const SIGN_IN_REFUSED = "SSH-сервер отклонил авторизацию. Проверьте пользователя, ключ или пароль."

const MAX_ANSWER_LENGTH = 200

interface LibraryError extends NodeJS.ErrnoException {
  /** Where the connection has failed. */
  readonly level?: string
}

export const abortError = () => new DOMException("Aborted", "AbortError")

export class CommandTimeoutError extends Error {
  constructor() {
    super("Команда на SSH-сервере не завершилась вовремя. Повторите попытку.")
  }
}

/** The host still has a connection, but not this answer. */
export class NoAnswerError extends Error {
  constructor() {
    super("SSH-сервер не ответил вовремя. Проверьте его и повторите попытку.")
  }
}

/** The login shell has run nothing of a command, whatever its exit code. */
export class NotPosixShellError extends Error {
  constructor() {
    super("Пользователю SSH-сервера нужна POSIX-совместимая оболочка входа, например bash или zsh.")
  }
}

/** The login shell may well be a POSIX one, but its start-up files keep commands, or their input, for themselves. */
export class StartUpFilesError extends Error {
  constructor() {
    super(
      "Файлы запуска оболочки на SSH-сервере, например .bashrc, не пропускают команды: они открывают другую оболочку, " +
        "завершают работу или забирают ввод. Пусть они делают это только в терминале.",
    )
  }
}

/** The host runs no command for this user: the account is for SFTP alone, or its login is closed. */
export class NoCommandsError extends Error {
  /** `answer` is what the host has printed instead. */
  constructor(answer: string) {
    const words = answer
      .replace(/\p{C}+/gu, " ")
      .trim()
      .replace(/\.$/, "")
      .slice(0, MAX_ANSWER_LENGTH)
    super(
      `SSH-сервер не выполняет команды этого пользователя${words && `: «${words}»`}. Проекту нужна учётная запись с ` +
        `оболочкой входа, например bash: одного SFTP недостаточно.${words ? "" : " Если она есть, проверьте её файлы запуска."}`,
    )
  }
}

/** Not even one on a connection of its own. */
export class NoSessionError extends Error {
  constructor(cause: unknown) {
    super("SSH-сервер не открывает сеансы. Разрешите их в его настройках: параметр MaxSessions должен быть больше 0.", {
      cause,
    })
  }
}

export class ConnectionLostError extends Error {
  constructor(cause?: unknown) {
    super("SSH-соединение прервано", { cause })
  }
}

/** What the two sides can't agree on, by the library's word for it; a common algorithm, and where the host allows it. */
const ALGORITHMS: readonly (readonly [RegExp, what: string, algorithm: string, option: string])[] = [
  [/no matching key exchange/, "обмена ключами", "curve25519-sha256", "KexAlgorithms"],
  [/no matching host key/, "ключа сервера", "ssh-ed25519", "HostKeyAlgorithms"],
  [/no matching .* cipher/, "шифрования", "aes256-ctr", "Ciphers"],
  [/no matching .* MAC/, "проверки целостности", "hmac-sha2-256", "MACs"],
]

function disagreement(message: string) {
  const [, what, algorithm, option] = ALGORITHMS.find(([pattern]) => pattern.test(message)) ?? []
  return (
    what &&
    `У приложения и SSH-сервера нет общего алгоритма ${what}. Обновите OpenSSH на сервере или разрешите там ` +
      `${algorithm}: параметр ${option} в sshd_config.`
  )
}

export function sshConnectionErrorMessage(error: unknown): string {
  const { code = "", message = "", name, level } = (error instanceof Error ? error : {}) as Partial<LibraryError>
  if (level === "agent") return "SSH-агент не отвечает. Запустите его и добавьте в него ключ или выберите файл ключа."
  if (code === "ENOTFOUND") return "SSH-хост не найден. Проверьте адрес сервера."
  if (code === "ECONNREFUSED") return "SSH-сервер отклонил подключение. Проверьте порт и доступность SSH."
  const isUnreachable = ["ETIMEDOUT", "EHOSTUNREACH", "ENETUNREACH", "ECONNRESET", "EPIPE"].includes(code)
  if (isUnreachable || /timed out|timeout|connection lost/i.test(message)) {
    return "Не удалось связаться с SSH-сервером. Проверьте сеть, адрес и порт."
  }
  if (/authentication methods failed|authentication failure|permission denied/i.test(message)) {
    return SIGN_IN_REFUSED
  }
  if (/node: (?:command )?not found/i.test(message)) return RUNTIME_MISSING
  if (name === "AbortError") return CANCELLED
  return disagreement(message) || message || "Не удалось подключиться по SSH. Проверьте адрес, ключ и доступ к серверу."
}

/** The host is there, but opens no more channels on this connection. */
export const isSessionRefused = (error: unknown) => error instanceof Error && "reason" in error

/** Whether the host has refused all that the connection had to show. */
export const isRefused = (error: unknown) => error instanceof Error && error.message === SIGN_IN_REFUSED

const levelOf = (error: unknown) =>
  error instanceof Error ? (error.cause as Partial<LibraryError> | undefined)?.level : undefined

/** Whether a connection failed for want of a key that the host takes, and not on the way there. */
export const isSignInFailure = (error: unknown) => isRefused(error) || levelOf(error) === "agent"

/** Whether nothing has answered at the host's address until the time was up. */
export const isSilence = (error: unknown) => levelOf(error) === "client-timeout"
