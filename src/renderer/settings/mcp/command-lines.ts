// A command in a text field: one argument on each line. An argument that a line can't carry as it is, such as an empty
// one or a script of several lines, stands there as a JSON text.

const isPlain = (argument: string) => argument !== "" && argument.trim() === argument && !/[\r\n]/.test(argument)

/** Only a text that had to be quoted counts as quoted: the quotation marks of all others belong to the argument. */
function argumentOf(line: string): string {
  try {
    const argument: unknown = JSON.parse(line)
    return typeof argument === "string" && lineOf(argument) === line ? argument : line
  } catch {
    return line
  }
}

const lineOf = (argument: string): string =>
  isPlain(argument) && argumentOf(argument) === argument ? argument : JSON.stringify(argument)

export const commandText = (command: readonly string[]) => command.map(lineOf).join("\n")

/** Blank lines count for nothing. */
export const argumentsOf = (text: string) =>
  text.split("\n").flatMap((line) => (line.trim() === "" ? [] : [argumentOf(line.trim())]))
