// What a model is told when it is to sum up a conversation whose older part will be left out from then on.

export const SUMMARY_TEMPLATE = `Output exactly the Markdown structure shown inside <template>, with its sections in this order. Do not include the <template> tags in your answer.
<template>
## Objective
- [what the user wants to achieve, in one or two sentences]

## Important Details
- [constraints, preferences, decisions with their reasons, and facts needed to continue, or "(none)"]

## Work State
### Completed
- [finished work, verified facts and changes made, or "(none)"]

### Active
- [current work, partial changes and the state of any investigation, or "(none)"]

### Blocked
- [blockers, failing commands and open questions, or "(none)"]

## Next Move
1. [the immediate concrete action, or "(none)"]
2. [the action after it, if known, or "(none)"]

## Relevant Files
- [file or directory path: why it matters, or "(none)"]
</template>

Rules:
- Keep every section, even when it is empty.
- Use terse bullets, not prose paragraphs.
- Preserve exact file paths, symbols, commands, error strings, URLs and identifiers.
- Do not mention the summary process or that context was compacted.`

const first = "Create a new anchored summary from the conversation history."

const next = (summary: string) => `Update the anchored summary below using the conversation history.
Preserve still-true details, remove stale details, and merge in the new facts.
<previous-summary>
${summary}
</previous-summary>`

/** `context` is whatever else the summary has to be made from. */
export const buildPrompt = ({
  previousSummary,
  context,
}: {
  readonly previousSummary?: string | undefined
  readonly context: ReadonlyArray<string>
}): string => [previousSummary ? next(previousSummary) : first, SUMMARY_TEMPLATE, ...context].join("\n\n")
