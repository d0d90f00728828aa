// Files and patches attached to a prompt travel inside its text, as fenced blocks under a marker comment. The model
// reads them as they are; the transcript takes them out again and shows cards.

export type FileContext =
  { kind: "file"; path: string; content: string; language: string } | { kind: "diff"; path: string; patch: string }

const BLOCK = /\n?<!-- velto-file-context:([^>]+) -->\n(`{3,})(?!`)([^\n]*)\n([\s\S]*?)\n\2/g

export const writeFileContextBlocks = (contexts: readonly FileContext[]) => contexts.map(writeBlock).join("\n\n")

function writeBlock(context: FileContext) {
  const [info, body] = context.kind === "diff" ? ["diff", context.patch] : [context.language, context.content]
  const fence = fenceFor(body)
  return `<!-- velto-file-context:${encodeURIComponent(context.path)} -->\n${fence}${info}\n${body}\n${fence}`
}

/** Longer than any run of backticks in the body, so nothing in it can close the block. */
function fenceFor(body: string) {
  let longest = 2
  for (const [run] of body.matchAll(/`+/g)) longest = Math.max(longest, run.length)
  return "`".repeat(longest + 1)
}

export function stripFileContextBlocks(text: string): { text: string; contexts: FileContext[] } {
  const contexts: FileContext[] = []
  const rest = text.replace(BLOCK, (block, encodedPath: string, _fence: string, info: string, body: string) => {
    const path = decodePath(encodedPath)
    if (path === undefined) return block
    contexts.push(
      info === "diff"
        ? { kind: "diff", path, patch: body }
        : { kind: "file", path, content: body, language: info || "text" },
    )
    return ""
  })
  return { text: rest.trim(), contexts }
}

function decodePath(encoded: string) {
  try {
    return decodeURIComponent(encoded)
  } catch {
    // Not written by us, so it stays ordinary text.
    return undefined
  }
}
