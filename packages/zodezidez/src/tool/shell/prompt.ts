// Tells the model what the shell tool does, in terms of the shell that runs the commands here.
import * as Global from "@zodezidez/core/global"
import { Schema } from "effect"
import type { Limits } from "../truncate.ts"
import { type Dialect, dialectOf } from "./dialects.ts"

/**
 * `timeout` has to be a whole number above 0: 0, -5 and 1.5 don't pass. Both it and `workdir` may
 * be left out, and the rendered text says what holds then: the input's `timeout` and the current
 * directory.
 */
export const Parameters = Schema.Struct({
  command: Schema.String.annotate({ description: "The command to execute" }),
  timeout: Schema.optional(
    Schema.Int.check(Schema.isGreaterThan(0)).annotate({ description: "Optional timeout in milliseconds" }),
  ),
  workdir: Schema.optional(
    Schema.String.annotate({
      description:
        "The working directory to run the command in. Defaults to the current directory. Use this instead of 'cd' commands.",
    }),
  ),
})

/**
 * These values are only put into words here, nothing in this module enforces them. The caller has
 * to pass the limits and the time that really apply to a run, or the model is told something
 * untrue.
 */
export interface Input extends Limits {
  /** The shell's short name. */
  readonly shell: string
  /**
   * Printed as it is, and needed beside the shell to choose the dialect: "pwsh" gets example paths
   * like "/work/shop" on "linux" and "C:\work\shop" on "win32".
   */
  readonly platform: string
  /** Milliseconds for commands that ask for no time of their own. */
  readonly timeout: number
}

const commandSection = (dialect: Dialect, { maxLines, maxBytes, timeout }: Input) => {
  // `check` and `independent` are read by position. `check[0]` stands in the middle of a sentence
  // and `check[1]` ends one, with its full stop added below, so neither should bring punctuation
  // of its own.
  const { check, quoting, instead, independent, elsewhere } = dialect
  // A dialect without notes adds nothing, not even blank lines. The separator that joins `quoting`
  // repeats the indentation of the first example, so change both together. `chain` finishes its
  // sentence itself, since no full stop follows it here.
  return `${dialect.notes ? `${dialect.notes.join("\n")}\n\n` : ""}Follow these steps before you run a command:

1. Check the directory:
   - Before a command creates directories or files, use ${check[0]} to make sure that the parent directory exists and is the place you mean.
   - For example, ${check[1]}.

2. Run the command:
   - Put double quotes around paths that contain spaces. For example:
     - ${quoting.join("\n     - ")}
   - With the quoting right, run the command and take in its output.

Usage notes:
  - The command argument is required.
  - The timeout is optional and in milliseconds. Without one, a command is ended after ${timeout}ms.
  - Of output longer than ${maxLines} lines or ${maxBytes} bytes you get the end, and the full output is written to a file. Read that with the read tool's offset and limit, or search it with the grep tool. So don't shorten output with ${dialect.cutting}.

  - Don't use the shell for ${dialect.replaced}, unless you were told to or there is truly no other way. Use the dedicated tools:
    - To find files: the glob tool (not ${instead.search})
    - To search in files: the grep tool (not ${instead.grep})
    - To read files: the read tool (not ${instead.read})
    - To edit files: the edit tool (not ${instead.edit})
    - To write files: the write tool (not ${instead.write})
    - To tell the user something: plain text in your answer (not ${instead.talk})

  - When there are several commands to run:
    - If they don't depend on each other, make several tool calls in one message. For example, send one message with two calls for \`${independent[0]}\` and \`${independent[1]}\`.
    - If they depend on each other, ${dialect.chain}
    - Use "${dialect.separator}" only when it doesn't matter whether earlier commands fail.
    - Never put newlines between commands. Newlines inside quoted strings are fine.

  - Don't change directory inside the command. Use \`workdir\`:
    <good-example>
    workdir="${elsewhere.directory}", command="${elsewhere.command}"
    </good-example>
    <bad-example>
    ${elsewhere.wrong}
    </bad-example>`
}

const description = (input: Input) => {
  // Looked up once and handed on to `commandSection`, so that the opening and the usage notes
  // can't speak of different shells.
  const dialect = dialectOf(input.shell, input.platform)
  // `runs` has to bring its own article, as in "a cmd.exe command", because it follows "Executes"
  // directly.
  return `Executes ${dialect.runs} with an optional timeout, with proper handling and security measures.

The operating system is ${input.platform} and the shell is ${input.shell}.

Commands run in the current working directory by default. Use the \`workdir\` parameter to run one somewhere else. ${dialect.insteadOfWorkdir}

For temporary work outside the workspace, use \`${Global.Path.tmp}\`. It exists, and access to it is already approved.

IMPORTANT: This tool is for terminal operations such as version control, package managers and containers. DO NOT use it to read, write, edit, search or find files: there are dedicated tools for that.

${commandSection(dialect, input)}

# Git and GitHub
- Commit, amend, push or open pull requests only when you are asked to.
- Before a commit, look at \`git status\`, \`git diff\` and \`git log --oneline -10\`. Stage only the files that belong to it, and never commit secrets.
- Write a short commit message in the style of the repository.
- Unless you are asked to, don't change the Git configuration, skip hooks, use interactive flags (\`-i\`), force-push or make empty commits.
- When a commit fails or a hook rejects it, fix the cause and make a new commit. Don't amend.
- Before you open a pull request, look at the status, the diff, the state of the remote branch, the recent commits and the diff from the base branch.
- Review every commit that the pull request will include, not only the last one.
- Use the \`gh\` command for work on GitHub, and give the address of the pull request when it is open.
`
}

/**
 * Only the description depends on the input. The parameters are the same schema object for every
 * shell.
 */
export const render = (input: Input) => ({ description: description(input), parameters: Parameters })
