/*
 * Runs the tool against a language server process that is started from the testing script with the
 * current Node executable, while the configuration is mocked to name that one server for `.txt`
 * files. `inProject` builds the tool, provides its services inside an instance of the test folder
 * and hands the test a `call` function. The arguments of `call` default to a definition lookup at
 * 2:3, so a case states just what differs. One test follows answers through to title, output and
 * permission question, the other lists the ways a call fails.
 */
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect, Layer, Logger } from "effect"
import { expect } from "vitest"
import * as Config from "../config/config.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as LSP from "../lsp/lsp.ts"
import { folder } from "../testing/folder.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import { LspTool } from "./lsp.ts"
import * as Tool from "./tool.ts"

/**
 * The default position 2:3 falls on the "o" of "two", so it exists in the file. `b.unknown` exists
 * too, but has an extension that the configured server doesn't take.
 */
const directory = folder({ "src/a.txt": "one\ntwo", "b.unknown": "" })
const file = join(directory, "src/a.txt")
const lsp = {
  test: { command: [process.execPath, join(import.meta.dirname, "../testing/lsp/server.ts")], extensions: [".txt"] },
}

const services = LayerNode.compile(LayerNode.group([LSP.node, FSUtil.node]), [
  [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ lsp }) })],
  [EventV2Bridge.node, recordEvents().layer],
])

const tool = Effect.map(
  Effect.flatMap(LspTool, Tool.init),
  ({ execute }) =>
    (args: object, context = toolContext()) =>
      execute({ operation: "goToDefinition", filePath: "src/a.txt", line: 2, character: 3, ...args }, context),
)
const inProject = <A, E>(test: (call: Effect.Success<typeof tool>) => Effect.Effect<A, E>) =>
  Effect.flatMap(tool, test).pipe(Effect.provide([services, toolServices, Logger.layer([])]), inInstance(directory))

it.live("gives what the file's language server answers", () =>
  inProject(
    Effect.fnUntraced(function* (call) {
      // The context collects the tool's permission requests here, and the exact comparison below
      // also shows that there was just one.
      const asked: Array<Tool.PermissionRequest> = []
      const { title, output } = yield* call({}, toolContext({}, asked))
      expect(title).toBe("goToDefinition src/a.txt:2:3")
      // The title keeps the 1-based 2:3 of the arguments, while the answer stays in the protocol's
      // zero-based counting, 1:2.
      expect(JSON.parse(output)).toMatchObject([
        { uri: pathToFileURL(file).href, range: { start: { line: 1, character: 2 } } },
      ])
      const metadata = { operation: "goToDefinition", filePath: file, line: 2, character: 3 }
      expect(asked).toEqual([{ permission: "lsp", patterns: ["*"], always: ["*"], metadata }])

      const symbols = yield* call({ operation: "workspaceSymbol", query: "q" })
      expect([symbols.title, symbols.metadata.result[0].name]).toEqual(["workspaceSymbol", "q1"])
      expect(yield* call({ operation: "documentSymbol" })).toMatchObject({
        title: "documentSymbol src/a.txt",
        output: "No results found for documentSymbol",
      })
    }),
  ),
)

/**
 * Refuses a single permission and grants the others, so the message tells which question stopped
 * the call.
 */
const refusing = (refused: string) =>
  toolContext({ ask: ({ permission }) => (permission === refused ? Tool.fail(`Refused ${refused}`) : Effect.void) })

// The refused `lsp` case names a missing file on purpose: it must fail with the refusal and not
// with "File not found", which pins the order of the checks.
it.live.each<readonly [string, object, Tool.ToolContext?]>([
  ["File not found: ", { filePath: "gone.txt" }],
  ["No LSP server available for this file type.", { filePath: "b.unknown" }],
  ["invalid arguments", { line: 0 }],
  ["Refused lsp", { filePath: "gone.txt" }, refusing("lsp")],
  ["Refused external_directory", { filePath: "../a.txt" }, refusing("external_directory")],
])("fails with %s", ([message, args, context]) =>
  inProject((call) =>
    Effect.map(Effect.flip(call(args, context)), (error) => expect(error.message).toContain(message)),
  ),
)
