// What is known of one command of a line from the way it is written.

/** A word of a command as it is written, quotes included. */
export interface Part {
  /** What it is in the grammar. */
  readonly type: string
  readonly text: string
}

/** A variable that is set. */
export interface Assignment {
  readonly name: string
  readonly text: string
}

export interface Command {
  /** The program, as the command sets spell it. Behind "sudo" it is the one that this runs. */
  readonly name: string
  /** What rules are made of: its words in front of any redirection, from the first on. */
  readonly parts: ReadonlyArray<Part>
  /** All that stands behind the name. */
  readonly args: ReadonlyArray<Part>
  /** The source with assignments and redirections. */
  readonly text: string
  /** Only changes the directory. */
  readonly moves: boolean
  /** Those in front, which are for this command alone. */
  readonly assignments: ReadonlyArray<Assignment>
}

/** The set of a list that is written as one text. */
export const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/))

/** Words in front of a program that leave it what it is, and in the same shell: "command cd" is "cd". */
export const inFront: ReadonlySet<string> = words("builtin command nocorrect noglob time -p --")

/** Programs that run the one behind them, which does what it always does. */
const runners = words("exec nohup sudo")
/** Their options whose value is the next word. */
const VALUED =
  /^-(?:[^CDRTUaghprtu-]*[CDRTUaghprtu]|-(?:chdir|chroot|close-from|command-timeout|group|host|other-user|prompt|role|type|user))$/

/** Where the program stands among the words of a command, and whether the shell itself runs it. */
export const findProgram = (words: ReadonlyArray<string>) => {
  let isOwn = true
  let at = 0
  for (; at < words.length; at++) {
    const word = words[at]!
    if (runners.has(word)) isOwn = false
    else if (!isOwn && VALUED.test(word)) at++
    else if (!inFront.has(word) && (isOwn || !/^(?:-|\w+=)/.test(word))) break
  }
  return { at, isOwn }
}

/** A word as a POSIX shell reads it: quotes may stand anywhere in it, and a backslash keeps the next character. */
export const unquotePosix = (word: string) => {
  let result = ""
  let quote = ""
  for (let at = 0; at < word.length; at++) {
    const char = word[at]!
    const next = word[at + 1] ?? ""
    if (char === "\\" && (quote === "" || (quote === '"' && '$`"\\'.includes(next)))) {
      result += next
      at++
    } else if (char === quote) quote = ""
    else if (quote === "" && (char === '"' || char === "'")) quote = char
    else result += char
  }
  return result
}
