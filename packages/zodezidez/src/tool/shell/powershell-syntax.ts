// What the command lines of PowerShell are made of where it agrees with the grammar.
import { forms, matches, type Syntax } from "./syntax.ts"

/**
 * The text comes with its quotes, which are cut off first. As a listed word it is judged whole and
 * its parts are never visited, so this test alone must keep out code inside it: "$name" passes,
 * but "$(ls)" and "${name}" fail because no word character follows the "$".
 */
const isPowerShellQuoted = (text: string) =>
  !/[^\p{L}\p{M}\p{N}\p{P}\p{S}\p{Zs}\t\n]|[`"\u201C-\u201F]|\$(?!\w)/u.test(text.slice(1, -1))

/** The levels of an expression that hold only the next one. */
const levels = `bitwise additive multiplicative format range array_literal unary logical_argument bitwise_argument
  comparison_argument additive_argument multiplicative_argument format_argument range_argument argument`

/**
 * A node type that is in neither table makes the whole text unknown, so a new entry widens what is
 * accepted. Types under `words` are judged by their source and end the descent; those under
 * `forms` are compared with their parts replaced by marks, and then the parts are visited. The
 * levels accept a single part and no operator, so "1 + 2" fails at the additive one, while logical
 * and comparison expressions have forms of their own that allow an operator.
 */
export const powershell: Syntax = {
  words: {
    command_name: matches(/^[\p{L}\p{M}\p{N}_.:\\/%?-]+$/u),
    generic_token: matches(/^[\p{L}\p{M}\p{N}_./:@%+,=~^!*?\\-]+$/u),
    command_parameter: matches(/^-[\w:-]+$/),
    command_invokation_operator: matches(/^[&.]$/),
    file_redirection_operator: matches(/^[\d*]?>>?$/),
    merging_redirection_operator: matches(/^[\d*]>&\d$/),
    comparison_operator: matches(/^-\w+$/),
    assignement_operator: matches(/^[-+*/%]?=$/),
    variable: matches(/^\$(?:(?:env:)?\w+|[?$^])$/i),
    simple_name: matches(/^\w+$/),
    type_literal: matches(/^\[[\w.]+\]$/),
    integer_literal: matches(/^\d+$/),
    // Typographic quotes end a text as well.
    verbatim_string_characters: (text) => !/[\u2018-\u201B]/.test(text),
    expandable_string_literal: isPowerShellQuoted,
    // A "#" inside a word starts no comment, so a blank, a line break or the start of the text
    // must stand in front: "ls # x" passes, "a#b" doesn't. A carriage return may end the line for
    // the shell, which would then run what follows it. Block comments begin with "<" and fail.
    comment: (text, before, after) => /^#[^\r]*$/.test(text) && /^[ \t\n]?$/.test(before) && /^\n?$/.test(after),
  },
  forms: forms({
    ...Object.fromEntries(levels.split(/\s+/).map((level) => [`${level}_expression`, "•"])),
    program: String.raw`[ \t\n#•]*`,
    statement_list: String.raw`[ \t\n;#•]*`,
    empty_statement: ";",
    pipeline: String.raw`[ \t\n•]*`,
    pipeline_chain: String.raw`•(?:[ \t]*\|[ \t\n]*•)*`,
    pipeline_chain_tail: String.raw`&&|\|\|`,
    command: String.raw`[ \t•]*`,
    command_name_expr: "•",
    command_elements: String.raw`[ \t•]*`,
    command_argument_sep: String.raw`[ \t]*`,
    redirection: String.raw`[ \t•]*`,
    redirected_file_name: String.raw`[ \t•]*`,
    if_statement: String.raw`if[ \t]*\([ \t]*•[ \t]*\)[ \t\n]*•[ \t\n]*•?`,
    else_clause: String.raw`else[ \t\n]*•`,
    foreach_statement: String.raw`foreach[ \t]*\([ \t]*•[ \t]+in[ \t]+•[ \t]*\)[ \t\n]*•`,
    statement_block: String.raw`\{[ \t\n;#•]*\}`,
    script_block_expression: String.raw`\{[ \t\n•]*\}`,
    expression_with_unary_operator: "-•",
    script_block: String.raw`[ \t\n•]*`,
    script_block_body: String.raw`[ \t\n•]*`,
    assignment_expression: String.raw`•[ \t]*•[ \t]*•`,
    left_assignment_expression: "•",
    logical_expression: String.raw`•(?:[ \t]+-(?:and|or)[ \t]+•)?`,
    comparison_expression: String.raw`•(?:[ \t]+•[ \t]+•)?`,
    member_access: String.raw`•\.•`,
    member_name: "•",
    invokation_expression: String.raw`•(?:\.|::)••`,
    argument_list: String.raw`\([ \t]*•?[ \t]*\)`,
    argument_expression_list: String.raw`•(?:[ \t]*,[ \t]*•)*`,
    parenthesized_expression: String.raw`\([ \t]*•[ \t]*\)`,
    string_literal: "•",
  }),
}
