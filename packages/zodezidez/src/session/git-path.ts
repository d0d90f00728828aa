// File names as Git prints them when they hold unusual characters: in quotes, with C's escapes and octal bytes.

const escapes: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f", v: "\v" }

/** Gives the plain path, whether it came in quotes or not. */
export const unquoteGitPath = (path: string): string => {
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return path
  const pieces = path.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|[^\\]+|\\/gsu)
  return Buffer.concat(
    [...pieces].map(([text, octal, escaped]) =>
      octal ? Buffer.of(Number.parseInt(octal, 8)) : Buffer.from(escaped ? (escapes[escaped] ?? escaped) : text),
    ),
  ).toString()
}
