// Reads what a command line does from its syntax tree: every command in it, wherever it is nested, and whatever else
// changes something without being a command.
import type { Node } from "web-tree-sitter"
import { type Assignment, type Command, findProgram, type Part, unquotePosix } from "./command.ts"
import * as Flow from "./flow.ts"
import type { Kind } from "./id.ts"
import { isKnown } from "./known-syntax.ts"
import { lookAlikes } from "./look-alikes.ts"
import { isHarmless } from "./variables.ts"

export interface Reading {
  readonly commands: ReadonlyArray<Command>
  readonly flow: Flow.Flow
  /** The sources of what acts without a command, such as `> file`. */
  readonly others: ReadonlyArray<string>
  /** Those apart from any command, which so are for all that follow. */
  readonly assignments: ReadonlyArray<Assignment>
  /** Whether this is all that the text does. */
  readonly complete: boolean
  /** Whether the output of a command may go into a file. */
  readonly redirects: boolean
}

/** The commands that change the directory. */
export const CWD: ReadonlySet<string> = new Set(["cd", "chdir", "popd", "pushd", "push-location", "set-location"])

const partTypes = new Set(["command_name", "command_name_expr", "word", "string", "raw_string", "concatenation"])
const separators = new Set(["command_argument_sep", "redirection"])

const toPart = ({ type, text }: Node): Part => ({ type, text })

const partsOf = (command: Node): ReadonlyArray<Part> =>
  command.children
    .flatMap((child) =>
      child.type === "command_elements"
        ? child.children.filter(({ type }) => !separators.has(type))
        : partTypes.has(child.type)
          ? [child]
          : [],
    )
    .map(toPart)

const joining = new Set(["list", "pipeline", "negated_command"])

/** A command with the redirections behind it: those after a list or a pipeline belong to its last command. */
const statementOf = (command: Node) => {
  let node = command
  while (node.parent && joining.has(node.parent.type) && node.parent.endIndex === node.endIndex) node = node.parent
  return node.parent?.type === "redirected_statement" ? node.parent : command
}

const isRedirection = ({ type }: Node) => type.endsWith("_redirect")

/** The grammar counts words of the command that stand behind a redirection as part of that. */
const wordsBehind = (redirection: Node): ReadonlyArray<Node> => {
  // It may have put other commands there.
  if (redirection.hasError) return []
  const operands = redirection.namedChildren.filter(({ type }) => type !== "file_descriptor")
  const hasTarget = !redirection.children.some(({ type }) => type.endsWith("&-"))
  return operands.slice(hasTarget ? 1 : 0).flatMap((node) => (isRedirection(node) ? wordsBehind(node) : [node]))
}

/** The program of a command, and what it is given. */
const programOf = (command: Node, statement: Node, parts: ReadonlyArray<Part>, kind: Kind) => {
  const behind = statement.id === command.id ? [] : statement.namedChildren.filter(isRedirection).flatMap(wordsBehind)
  const toArgs = (words: ReadonlyArray<Node>) =>
    words.filter(({ type }) => type === "number" || partTypes.has(type)).map(toPart)
  if (kind !== "bash") {
    return { name: parts[0]?.text.toLowerCase() ?? "", args: [...parts.slice(1), ...toArgs(behind)], isOwn: true }
  }
  // An expansion may stand for any program.
  const own = command.namedChildren.filter((node) => !isRedirection(node) && node.type !== "variable_assignment")
  const words = [...own, ...behind]
  const texts = words.map(({ text }) => unquotePosix(text))
  const { at, isOwn } = findProgram(texts)
  return { name: texts[at] ?? "", args: toArgs(words.slice(at + 1)), isOwn }
}

/** Whether a redirection puts something into a file. */
const writes = (redirection: Node) => {
  const target = redirection.childForFieldName("destination")
  const operator = redirection.children.find(({ isNamed }) => !isNamed)?.type ?? ""
  const duplicates = operator === ">&" && target?.type === "number"
  return target !== null && operator.includes(">") && !duplicates && target.text !== "/dev/null"
}

const assignmentOf = (node: Node): Assignment => ({ name: node.childForFieldName("name")?.text ?? "", text: node.text })

const isHarmlessExport = ({ text, namedChildren }: Node) =>
  text.startsWith("export") &&
  namedChildren.every((each) => each.type === "variable_assignment" && isHarmless(assignmentOf(each)))

/** The statement around a node that acts by itself, or undefined when the node only looks like that. */
const actions: Readonly<Record<string, (node: Node) => Node | null | undefined>> = {
  file_redirect: (node) => (writes(node) ? node.parent : undefined),
  redirected_file_name: (node) => (node.text.trim().toLowerCase() === "$null" ? undefined : pipelineOf(node)),
  invokation_expression: (node) => pipelineOf(node),
  // The environment may name programs that a later command runs.
  declaration_command: (node) => (isHarmlessExport(node) ? undefined : node),
  unset_command: (node) => node,
  assignment_expression: (node) => (/^\$\{?env:/i.test(node.text) ? node : undefined),
}

/** Asked for with the command that they are for. */
const redirections = new Set(["file_redirect", "redirected_file_name"])

const pipelineOf = (node: Node) => {
  let current: Node | null = node
  while (current && current.type !== "pipeline") current = current.parent
  return current ?? node
}

const wrappers = new Set(["program", "list", "statement_list", "pipeline", "pipeline_chain"])
const idle = new Set([
  "comment",
  "command",
  "variable_assignment",
  "variable_assignments",
  "assignment_expression",
  "empty_statement",
  "pipeline_chain_tail",
])

/** Whether nothing but changes of directory and plain assignments is left in a text without other commands. */
const isIdle = ({ type, namedChildren }: Node): boolean =>
  idle.has(type) || (wrappers.has(type) && namedChildren.every(isIdle))

/** Those in front of a command, or in a declaration, are asked for as part of that. */
const assignmentsOf = (root: Node, isAsked: (statement: Node) => boolean): ReadonlyArray<Assignment> =>
  root.descendantsOfType(["variable_assignment", "for_statement"]).flatMap((node) => {
    const isLoop = node.type === "for_statement"
    if (!isLoop && node.parent && isAsked(node.parent)) return []
    const name = node.childForFieldName(isLoop ? "variable" : "name")?.text ?? ""
    return [{ name, text: isLoop ? `for ${name}` : node.text }]
  })

/** The variables that a `read` sets. To be allowed to read is not to be allowed to change what later commands do. */
const readInto = ({ name, parts }: Command): ReadonlyArray<Assignment> =>
  name === "read" ? parts.slice(1).map(({ text }) => ({ name: text, text: `${text}=` })) : []

/**
 * Whether commands may be missing in a tree. Of two here-documents that begin in one line, the grammar mistakes the ends,
 * and may take what follows for text. It does so behind the "==" of a headline too, and continues a line that has a
 * carriage return behind its last backslash.
 */
const lacksCommands = (root: Node, source: string) =>
  root.hasError ||
  source.includes("\\\r\n") ||
  root.descendantsOfType("regex").some(({ parent }) => parent?.type === "command") ||
  root
    .descendantsOfType("heredoc_start")
    .some(({ startPosition }, index, starts) => starts[index + 1]?.startPosition.row === startPosition.row)

/** The grammar leaves out what stands around the whole, so `source` is the full text. */
export const read = (root: Node, source: string, kind: Kind): Reading => {
  const commands = new Map<number, Command>()
  const isUnderstood = !root.hasError && isKnown(root, source, kind)
  const covered: Array<readonly [start: number, end: number]> = []
  const asked = new Set<number>()
  for (const node of root.descendantsOfType("command")) {
    const parts = partsOf(node)
    const statement = statementOf(node)
    const end = statement.endIndex
    const text = source.slice(node.startIndex, end).trim()
    const { name, args, isOwn } = programOf(node, statement, parts, kind)
    const moves = isOwn && CWD.has(name)
    const assignments = node.namedChildren.filter(({ type }) => type === "variable_assignment").map(assignmentOf)
    if (parts[0]) commands.set(node.id, { name, parts, args, text, moves, assignments })
    if (parts[0] && !moves) {
      covered.push([node.startIndex, end])
      asked.add(node.id)
    }
  }

  // Anything else inside a command stands in a substitution, where it acts for the commands that follow it there.
  const isCovered = ({ type, startIndex, endIndex }: Node) =>
    redirections.has(type) && covered.some(([start, end]) => start <= startIndex && endIndex <= end)
  const others = root.descendantsOfType(Object.keys(actions)).flatMap((node) => {
    const statement = isCovered(node) ? undefined : actions[node.type]?.(node)
    if (statement) asked.add(statement.id)
    return statement ? [statement.text.trim()] : []
  })
  const complete = isUnderstood && (covered.length + others.length > 0 || isIdle(root))
  const all = [...commands.values()]
  const assignments = [...assignmentsOf(root, ({ id }) => asked.has(id)), ...all.flatMap(readInto)]
  const flow =
    kind === "bash" && !isUnderstood && lacksCommands(root, source)
      ? Flow.unclear([...all, ...lookAlikes(source)])
      : Flow.read(root, commands, { kind, isUnderstood })
  const redirects = root.descendantsOfType([...redirections]).some((node) => actions[node.type]!(node))
  return { commands: all, flow, others, assignments, complete, redirects: redirects || !isUnderstood }
}
