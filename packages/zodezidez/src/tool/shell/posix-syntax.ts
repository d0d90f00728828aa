// What the command lines of POSIX shells are made of where all of these shells agree with the grammar, and the part of it
// that is left for cmd.exe, whose commands are read with the same grammar.
import type { Node } from "web-tree-sitter"
import { isPlainCommand, isPlainDeclaration, isPlainStatement, isPlainTestCommand, isPlainUnset } from "./builtins.ts"
import { forms, lacks, matches, type Syntax } from "./syntax.ts"

const isWord = lacks(/[^\p{L}\p{M}\p{N}_./:@%+,=~^!*?#-]|(?<![\w./:-])#/u)
const isQuoted = lacks(/[^\p{L}\p{M}\p{N}\p{P}\p{S}\p{Zs}\p{Cf}\t\n]|["$`\\]/u)

const simple = {
  program: "STATEMENTS",
  list: String.raw`[•(]AROUND(?:&&|\|\|)AROUND[•(]`,
  // What takes in a here-document stands alone: its pipe begins in front of it.
  pipeline: String.raw`[•(]?(?:AROUND\|&?AROUND[•(])+`,
  // The grammar loses the "-" in front of a here-document.
  redirected_statement: "[•(]?(?:[ \\t]+-)?(?:(?:BLANK)?>)+",
  command: "[•>](?:BLANK•|(?:BLANK)?>)*",
  command_name: "•",
  concatenation: "•+",
  subshell: String.raw`\([ \t\n]*•STATEMENTS\)`,
  // Other shells start the command in front of "&>" and read on after the name of the file.
  file_redirect: String.raw`•?(?:<|>>?|>\||[<>]&)[ \t]*•(?:BLANK•)*|&>>?[ \t]*•|•?[<>]&-`,
}

/** A brace or a bracket is a word of the grammar. Only as a part of a longer one, it is one of the shell too. */
const isBracket = (text: string, before: string, after: string) =>
  /^[{}[\]]$/.test(text) && /[\p{L}\p{N}./,*'"{}[\]-]/u.test(before + after)

/** Whether a here-document is the one that the shells see, which ends at the first line that holds only its name. */
const isHeredoc = (redirect: Node, source: string) => {
  const parts = redirect.namedChildren
  const start = parts.find(({ type }) => type === "heredoc_start")!
  const name = start.text.replace(/\W/g, "")
  const line = source.indexOf("\n", start.endIndex)
  const end = new RegExp(`\\n${/^\d*<<-/.test(redirect.text) ? "\\t*" : ""}${name}(?=\\n|$)`, "g")
  end.lastIndex = line
  const { index, 0: last } = end.exec(source) ?? { index: -1, 0: "" }
  const isPlain = name !== start.text || !/[`\\]|\$(?!\w+(?![\w[]))/.test(source.slice(line, index))
  return isPlain && index + last.length === redirect.endIndex && parts.at(-3)!.endIndex <= line
}

/** Some shells expand the word after ">&" a second time, and run the commands that this brings to light. */
const isPlainRedirect = (redirect: Node) =>
  !redirect.children.some(({ type }) => /^[<>]&$/.test(type)) ||
  /^\d+$/.test(redirect.childForFieldName("destination")?.text ?? "")

export const posix: Syntax = {
  words: {
    word: (text, before, after) => isWord(text) || isBracket(text, before, after),
    number: isWord,
    brace_expression: matches(/^\{\d+\.\.\d+\}$/),
    variable_name: matches(/^\w+$/),
    file_descriptor: matches(/^\d+$/),
    test_operator: matches(/^-[defhnrswxzL]$/),
    raw_string: () => true,
    ansi_c_string: matches(/^\$'[^\\]*'$/),
    string_content: (text, before) => isQuoted(text) && (before !== "$" || /^[|/.,)]/.test(text)),
    // Some shells read what follows in brackets as an index, and so as code.
    simple_expansion: (text, _, after) => /^\$(?:\w+|[*@#?$!-])$/.test(text) && after !== "[",
    expansion: matches(/^\$\{#?\w+(?:(?::?[-+]|%%?|##?)[\w ./*?-]*|\/\/?[\w.-]+\/[\w.-]*|:\d+(?::\d+)?)?\}$/),
    arithmetic_expansion: matches(/^\$\(\([\d +*/%-]*\)\)$/),
    comment: (_, before, after) => /^[ \t\n]?$/.test(before) && /^\n?$/.test(after),
    heredoc_start: matches(/^(?:\w+|'\w+'|"\w+")$/),
    heredoc_body: () => true,
    heredoc_end: matches(/^\w+$/),
  },
  forms: forms({
    ...simple,
    string: String.raw`"(?:[ \t\n]*(?:\$[ \t\n]*)?•)*[ \t\n]*\$?"`,
    // With two brackets an arithmetic expansion begins.
    command_substitution: String.raw`\$\([ \t\n]*•STATEMENTS\)`,
    process_substitution: String.raw`[<>]\([ \t\n]*•STATEMENTS\)`,
    herestring_redirect: String.raw`•?<<<[ \t]*•`,
    heredoc_redirect: String.raw`•?<<-?[ \t]*•(?:[ \t]+•|[ \t]*>)*(?:[ \t]*(?:\|\|?|&&)[ \t]*[•(])?[ \t]*\n\s*•\s*•`,
    compound_statement: String.raw`\{[ \t\n]STATEMENTS\}`,
    negated_command: String.raw`![ \t]+[•(]`,
    variable_assignment: String.raw`•\+?=•?`,
    variable_assignments: "•(?:BLANK•)+",
    declaration_command: "(?:export|declare|typeset|readonly|local)(?:BLANK•)*",
    unset_command: "unset(?:BLANK•)*",
    if_statement: String.raw`(?:if|then|fi|[ \t\n#;&•(])*`,
    elif_clause: String.raw`(?:elif|then|[ \t\n#;&•(])*`,
    else_clause: "elseSTATEMENTS",
    while_statement: "(?:while|until)STATEMENTS",
    for_statement: String.raw`for[ \t]+•(?:[ \t]+in(?:BLANK•)*)?[ \t]*[;\n][ \t\n#]*•`,
    do_group: "doSTATEMENTSdone",
    test_command: String.raw`\[[ \t]+•[ \t]+\]|\[\[[ \t]+•[ \t]+\]\]`,
    unary_expression: String.raw`•[ \t]+•|![ \t]+•`,
    binary_expression: String.raw`•[ \t]+(?:==?|!=)[ \t]+•`,
  }),
  checks: {
    command: isPlainCommand,
    declaration_command: isPlainDeclaration,
    file_redirect: isPlainRedirect,
    heredoc_redirect: isHeredoc,
    redirected_statement: isPlainStatement,
    test_command: isPlainTestCommand,
    unset_command: isPlainUnset,
  },
}

/** cmd.exe has other quotes, escapes and variables, and none of these words have them. */
export const cmd: Syntax = {
  words: {
    word: matches(/^[\p{L}\p{M}\p{N}_./:@=~*?\\+-]+$/u),
    number: matches(/^\d+$/),
    file_descriptor: matches(/^\d+$/),
    string_content: matches(/^[\p{L}\p{M}\p{N}_./:@=~*?\\+,;'() -]+$/u),
  },
  forms: forms({ ...simple, string: '"•*"' }),
  checks: { file_redirect: isPlainRedirect },
}
