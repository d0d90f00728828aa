// A small language server for tests, run as a process of its own. It finds fault with files that say "wrong", and names
// its process as the source.
import { createMessageConnection, StreamMessageReader, StreamMessageWriter } from "vscode-jsonrpc/node"

const [mode] = process.argv.slice(2)
const connection = createMessageConnection(
  new StreamMessageReader(process.stdin),
  new StreamMessageWriter(process.stdout),
)

const position = { line: 0, character: 0 }
const range = { start: position, end: position }

const check = ({ uri }: { uri: string }, text: string) => {
  const problem = { range, severity: 1, source: String(process.pid), message: text.trim() }
  connection.sendNotification("textDocument/publishDiagnostics", {
    uri,
    diagnostics: text.includes("wrong") ? [problem] : [],
  })
}

connection.onRequest("initialize", () => {
  if (mode === "broken") process.exit(1)
  if (mode === "deaf") {
    process.stdin.pause()
    // Without its input, nothing else keeps the process alive.
    setInterval(() => {}, 1000)
  }
  return { capabilities: {} }
})
connection.onNotification("textDocument/didOpen", ({ textDocument }) => check(textDocument, textDocument.text))
connection.onNotification("textDocument/didChange", ({ textDocument, contentChanges }) =>
  check(textDocument, contentChanges[0].text),
)
connection.onRequest("textDocument/hover", () => ({ contents: mode }))
connection.onRequest("textDocument/definition", ({ textDocument, position }) =>
  mode === "two" ? null : [{ uri: textDocument.uri, range: { start: position, end: position } }],
)
connection.onRequest("workspace/symbol", ({ query }) =>
  Array.from({ length: 30 }, (_, index) => ({ name: `${query}${index}`, kind: index % 2 ? 12 : 1 })),
)
connection.onRequest("textDocument/prepareCallHierarchy", () => [{ name: "first" }, { name: "second" }])
connection.onRequest("callHierarchy/incomingCalls", ({ item }) => (mode === "two" ? [] : [{ from: item }]))
connection.listen()
