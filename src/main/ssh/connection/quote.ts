// The one way in which a value gets into a command for the host's POSIX shell.

export function shellQuote(value: string): string {
  // No command can hold a NUL, and OpenSSH would drop the whole connection.
  if (value.includes("\0")) throw new Error("Команда содержит недопустимый символ")
  return `'${value.replaceAll("'", () => "'\\''")}'`
}
