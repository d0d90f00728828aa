// The ways in which work over SSH fails, and what the user reads about a failed connection.

export const RUNTIME_MISSING = "Для запуска ZodezIdez на SSH-сервере нужен Node.js версии 22.16 или новее."
export const CANCELLED = "SSH-операция отменена"
const SIGN_IN_REFUSED = "SSH-сервер отклонил авторизацию. Проверьте пользователя, ключ или пароль."

export const abortError = () => new DOMException("Aborted", "AbortError")

export class CommandTimeoutError extends Error {
  constructor() {
    super("SSH command timed out")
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

export class ConnectionLostError extends Error {
  constructor(cause?: unknown) {
    super("SSH-соединение прервано", { cause })
  }
}

export function sshConnectionErrorMessage(error: unknown): string {
  const {
    code = "",
    message = "",
    name,
    path,
  } = (error instanceof Error ? error : {}) as Partial<NodeJS.ErrnoException>
  // An error with a path is about the key file on this machine, though it may say "permission denied" too.
  if (path) return message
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
  return message || "Не удалось подключиться по SSH. Проверьте адрес, ключ и доступ к серверу."
}

/** Whether the host has refused all that the connection had to show. */
export const isRefused = (error: unknown) => error instanceof Error && error.message === SIGN_IN_REFUSED

/** Where the library says that a connection failed. */
const levelOf = (error: unknown) =>
  error instanceof Error ? (error.cause as { level?: unknown } | undefined)?.level : undefined

/** Whether a connection failed for want of a key that the host takes, and not on the way there. */
export const isSignInFailure = (error: unknown) => isRefused(error) || levelOf(error) === "agent"

/** Whether nothing has answered at the host's address until the time was up. */
export const isSilence = (error: unknown) => levelOf(error) === "client-timeout"
