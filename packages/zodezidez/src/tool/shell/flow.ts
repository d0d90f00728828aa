// In what order a line runs its commands, and which of them only after another has succeeded. Some commands change the
// folder, so this decides where each of the others may run.
import type { Node } from "web-tree-sitter"
import { type Command, inFront, words } from "./command.ts"
import type { Kind } from "./id.ts"

export type Flow =
  /** In its turn when it stands in no branch or loop, and nothing else runs at the same time. */
  | { readonly type: "command"; readonly command: Command; readonly inTurn: boolean }
  /** Each runs only after those before it have succeeded: "a && b". */
  | { readonly type: "chain"; readonly steps: ReadonlyArray<Flow> }
  /** One after the other. Any of them may fail, or not run at all. */
  | { readonly type: "steps"; readonly steps: ReadonlyArray<Flow> }
  /** Nobody can tell from the text: each may run after any that stands before it. */
  | { readonly type: "unclear"; readonly steps: ReadonlyArray<Flow> }
  /** In a shell of its own, whose folder is no concern of the others. */
  | { readonly type: "apart"; readonly steps: ReadonlyArray<Flow> }

const steps = (flows: ReadonlyArray<Flow>): Flow => ({ type: "steps", steps: flows })
const toFlow = (command: Command): Flow => ({ type: "command", command, inTurn: false })
export const unclear = (commands: ReadonlyArray<Command>): Flow => ({ type: "unclear", steps: commands.map(toFlow) })

/** The shells' own commands that run what can't be seen here, or change what "cd" does. */
const obscure = words(
  "- . alias autoload bindkey complete coproc disable emulate enable eval fc functions mapfile pushln readarray sched setopt shopt source trap unalias unfunction unhash unsetopt zle zmodload",
)

/** Files that people read into their shell to set it up. None of them changes the folder. */
const isSetUp = (path: string) => /(?:^|\/)(?:activate|nvm\.sh|\.cargo\/env|\.env(?:\.\w+)*)["']?$/.test(path)

/** Whether it is known how a command treats the shell's folder: another program can't change it. */
const isClear = ({ moves, parts, text }: Command): boolean => {
  if (moves) return true
  const [name = "", ...rest] = parts.map((part) => part.text)
  if (inFront.has(name)) {
    const [, program] = /^\w+\s+(?:-[^\s$`]+\s+)*([\w./+@:-]+)(?=\s|$)/.exec(text) ?? []
    return !!program && !inFront.has(program) && !obscure.has(program) && !/^(?:cd|chdir|popd|pushd|set)$/.test(program)
  }
  if (name === "set") return /^set(?:\s+(?:[-+][aefuvx]*o?|errexit|nounset|pipefail|xtrace))*$/.test(text)
  if (name === "." || name === "source") return isSetUp(rest[0] ?? "")
  return /^(?:[\w./+@:-]+|"[^"`]*\/[^"`]*")$/.test(name) && !obscure.has(name)
}

/** Where a command that changes the folder is told to go. */
const targetsOf = ({ args }: Command) => args.map(({ text }) => text).filter((word) => !/^-[LP-]$/.test(word))

/** Expansions are no parts, and what they stand for is not known. */
const isWritten = ({ text }: Command) => !/[$`]/.test(text)

export const goesHome = (command: Command) =>
  command.moves && command.name === "cd" && targetsOf(command).length === 0 && isWritten(command)

/** Whether a command that changes the folder goes where its one argument says, or fails. */
export const isPlainMove = (command: Command, environment: Readonly<Record<string, unknown>>) => {
  const { name, text } = command
  const [target = "~", ...others] = targetsOf(command)
  const isLiteral = /^(?:~(?=\/|$)|[^=+~-])[^*?[\]{}!^#~]*$/.test(target) && isWritten(command)
  const isSearchedFor = !!environment.CDPATH && !/^["']?[./~]/.test(target)
  return (
    text.startsWith(name) && /^(?:cd|chdir|pushd)$/.test(name) && others.length === 0 && isLiteral && !isSearchedFor
  )
}

/** Whether a plain change of folder succeeds wherever its folder can be entered. Shells differ about "a/..". */
export const needsOnlyFolder = (command: Command) =>
  command.name === "cd" && !/[^"'./].*\.\./s.test(targetsOf(command).join())

/** Deeper than people write. What lies below is taken as it comes. */
const MAX_DEPTH = 100

const apart = new Set(["subshell", "command_substitution", "process_substitution"])
const loops = new Set(["for_statement", "while_statement"])

/** Whether a command may run again: what it does to the folder then counts for those before it, too. */
const isRepeated = (command: Node) => {
  let node = command.parent
  while (node && !apart.has(node.type) && !loops.has(node.type)) node = node.parent
  return node !== null && loops.has(node.type)
}

/** Those of the shells, of which zsh has many in small letters, and the ones that administrators like to fix. */
const READ_ONLY = /^(?:BASH\w*|E?[GU]ID|HIST\w*|PATH|P?PID|PROMPT_COMMAND|SHELL\w*|TMOUT|ZSH_\w*|[a-z_]+)$/

/** In bash, a value for a read-only variable and a division by zero end the line, and the next one still runs. */
const mayEndLine = (statement: Node) =>
  statement.descendantsOfType(["arithmetic_expansion", "variable_assignment"]).some((node) => {
    if (node.type === "arithmetic_expansion") return true
    if (/^(?:declaration_)?command$/.test(node.parent!.type)) return false
    return READ_ONLY.test(node.childForFieldName("name")?.text ?? "_")
  })

/** Tells the statements of a shell that surely run, each after the one before it has ended. */
const statementsInTurn = (shell: Node) => {
  const inTurn = new Set<number>()
  let endedRow = -1
  for (const [index, statement] of shell.children.entries()) {
    const { id, startPosition, endPosition } = statement
    if (startPosition.row === endedRow || mayEndLine(statement)) endedRow = endPosition.row
    else if (shell.children[index + 1]?.type !== "&") inTurn.add(id)
  }
  return ({ id }: Node) => inTurn.has(id)
}

/** Around these operators the grammar nests redirections and statements in ways that are not the shell's. */
const joined = new Set(["list", "pipeline", "redirected_statement", "heredoc_redirect"])
const operators = new Set(["&&", "||", "|", "|&"])

/** What such a node joins, in the order of the source: statements, redirections and the operators between them. */
const piecesOf = (node: Node) => {
  const pieces: Array<Node> = []
  const pending = [node]
  for (let next = pending.pop(); next; next = pending.pop()) {
    if (joined.has(next.type)) pending.push(...next.children.toReversed())
    else if (next.isNamed || operators.has(next.type)) pieces.push(next)
  }
  return pieces
}

/** By the nodes of the tree. */
type Commands = ReadonlyMap<number, Command>

const commandsIn = (node: Node, commands: Commands) =>
  node.descendantsOfType("command").flatMap(({ id }) => commands.get(id) ?? [])

/** The flow of a text that the grammar reads as the shell does. */
const flowOf = (node: Node, commands: Commands, inTurn = true, depth = 0): Flow => {
  if (depth > MAX_DEPTH) return steps(commandsIn(node, commands).map(toFlow))
  const flowsOf = (nodes: ReadonlyArray<Node>, isInTurn = (_: Node) => false) =>
    nodes
      .filter(({ namedChildCount }) => namedChildCount > 0)
      .map((each) => flowOf(each, commands, isInTurn(each), depth + 1))
      .filter((flow) => flow.type === "command" || flow.steps.length > 0)
  if (!joined.has(node.type)) {
    const isShell = node.type === "program" || node.type === "subshell"
    const parts = flowsOf(node.namedChildren, inTurn && isShell ? statementsInTurn(node) : undefined)
    const command = commands.get(node.id)
    if (command) return { type: "chain", steps: [...parts, { type: "command", command, inTurn }] }
    return { type: apart.has(node.type) ? "apart" : "steps", steps: parts }
  }

  // A pipe binds the closest. Its commands have shells of their own, but the last may be in that of the line.
  let before: Flow | undefined
  let pipeline: Array<Flow> = []
  let statement: Array<Node> = []
  let operator = "&&"
  /** "[ -f a ]" is no command here, but "&&" waits for it too. */
  let hasTest = false
  for (const piece of [...piecesOf(node), undefined]) {
    if (piece && !operators.has(piece.type)) {
      statement.push(piece)
      continue
    }
    const isPiped = piece?.type.startsWith("|") && piece.type !== "||"
    // A redirection may fail, and the command then doesn't run.
    const isAlone = !hasTest && !isPiped && pipeline.length === 0 && operator === "&&" && statement.length === 1
    const flows = flowsOf(statement, () => inTurn && isAlone)
    hasTest ||= flows.length === 0
    pipeline.push({ type: "chain", steps: flows })
    statement = []
    if (isPiped) continue
    const next = pipeline.length === 1 ? pipeline[0]! : steps(pipeline)
    before = before ? { type: operator === "&&" ? "chain" : "steps", steps: [before, next] } : next
    pipeline = []
    operator = piece?.type ?? ""
  }
  return before!
}

export const read = (
  root: Node,
  commands: Commands,
  { kind, isUnderstood }: { readonly kind: Kind; readonly isUnderstood: boolean },
): Flow => {
  const all = [...commands.values()]
  const isRepeatedMove = (node: Node) => commands.get(node.id)?.moves === true && isRepeated(node)
  const isClearText =
    // Under cmd.exe and PowerShell, scripts run in the same shell and may leave it in another folder.
    kind === "bash" &&
    isUnderstood &&
    all.every(isClear) &&
    !/cdpath/i.test(root.text) &&
    !root.descendantsOfType("command").some(isRepeatedMove)
  const fixesVariables = /\b(?:declare|readonly|typeset)\b/.test(root.text)
  return isClearText ? flowOf(root, commands, !fixesVariables) : unclear(all)
}
