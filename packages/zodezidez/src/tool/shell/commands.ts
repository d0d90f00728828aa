// Reads what a command line does from its syntax tree: every command in it, wherever it is nested, and whatever else
// changes something without being a command.
import type { Node } from "web-tree-sitter"
import { type Assignment, type Command, inFront, type Part, unquotePosix } from "./command.ts"
import * as Flow from "./flow.ts"
import type { Kind } from "./id.ts"
import { isKnown } from "./known-syntax.ts"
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

const partsOf = (command: Node): ReadonlyArray<Part> =>
  command.children
    .flatMap((child) =>
      child.type === "command_elements"
        ? child.children.filter(({ type }) => !separators.has(type))
        : partTypes.has(child.type)
          ? [child]
          : [],
    )
    .map(({ type, text }) => ({ type, text }))

/** The program that a POSIX shell runs, however its name is written. An expansion may stand for any. */
const programOf = (command: Node) =>
  command.namedChildren
    .filter(({ type }) => !/_redirect$|^variable_assignment$/.test(type))
    .map(({ text }) => unquotePosix(text))
    .find((word) => !inFront.has(word)) ?? ""

const joining = new Set(["list", "pipeline", "negated_command"])

/** Where the source of a command ends: redirections after a list or a pipeline belong to its last command. */
const endOf = (command: Node) => {
  let node = command
  while (node.parent && joining.has(node.parent.type) && node.parent.endIndex === node.endIndex) node = node.parent
  return node.parent?.type === "redirected_statement" ? node.parent.endIndex : command.endIndex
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

/** The grammar leaves out what stands around the whole, so `source` is the full text. */
export const read = (root: Node, source: string, kind: Kind): Reading => {
  const commands = new Map<number, Command>()
  const isUnderstood = !root.hasError && isKnown(root, source, kind)
  const covered: Array<readonly [start: number, end: number]> = []
  const asked = new Set<number>()
  for (const node of root.descendantsOfType("command")) {
    const parts = partsOf(node)
    const end = endOf(node)
    const text = source.slice(node.startIndex, end).trim()
    const name = kind === "bash" ? programOf(node) : (parts[0]?.text.toLowerCase() ?? "")
    const moves = CWD.has(name)
    const assignments = node.namedChildren.filter(({ type }) => type === "variable_assignment").map(assignmentOf)
    if (parts[0]) commands.set(node.id, { name, parts, text, moves, assignments })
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
  const flow = Flow.read(root, commands, { kind, isUnderstood })
  const redirects = root.descendantsOfType([...redirections]).some((node) => actions[node.type]!(node))
  return { commands: all, flow, others, assignments, complete, redirects: redirects || !isUnderstood }
}
