// Finds the directories outside the working directory that the arguments of a command name. It knows no shell syntax
// but quotes, so its findings are advice and never decide anything.
import { dirname, isAbsolute } from "node:path"
import { Effect } from "effect"
import { isHarmlessDevice } from "../../util/devices.ts"
import { contains, resolve } from "../../util/path.ts"

const shellTokens = (command: string) => {
  const tokens: Array<string> = []
  let end = -1
  for (const { 0: piece, index } of command.matchAll(/[^\s"']+|"[^"]*"|'[^']*'/g)) {
    tokens.push((index === end ? tokens.pop() : "") + piece)
    end = index + piece.length
  }
  return tokens
}

const unquote = (token: string) => (/^["']/.test(token) && token.endsWith(token[0]!) ? token.slice(1, -1) : token)

const withoutSeparators = (text: string) => {
  let end = text.length
  while (end > 0 && ";,|&".includes(text[end - 1]!)) end--
  return text.slice(0, end)
}

/** A path that can't be looked at is judged as it is written. */
const real = (path: string) => {
  try {
    return resolve(path)
  } catch {
    return path
  }
}

export const externalCommandDirectories = Effect.fn("BashTool.externalCommandDirectories")(
  (command: string, cwd: string) =>
    Effect.sync(() => {
      const values = shellTokens(command).map((token) => withoutSeparators(unquote(token)))
      const outside = values
        .filter((path) => isAbsolute(path) && !isHarmlessDevice(path))
        .map(real)
        .filter((path) => !contains(cwd, path))
      return [...new Set(outside.map((path) => real(dirname(path))))]
    }),
)
