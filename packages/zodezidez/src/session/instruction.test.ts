/*
 * Runs the instruction service on temporary folders and checks which files and web pages it finds,
 * in what order, and how it words them. `run` builds the service anew for each call, with a mocked
 * configuration and with the user's folders moved below the test's root. The tests of the system
 * prompt vary the files, the configured entries and the environment. Those of a file that is read
 * follow what was already handed out for a message or is still in the history.
 */
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { MessageID, type WithParts } from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import { afterEach, describe, expect, vi } from "vitest"
import * as Config from "../config/config.ts"
import { folder } from "../testing/folder.ts"
import { inInstance } from "../testing/instance.ts"
import * as Instruction from "./instruction.ts"

afterEach(() => vi.unstubAllEnvs())

interface Place {
  readonly root: string
  /** The instance's directory below the root, which is the worktree. */
  readonly directory?: string
  readonly instructions?: ReadonlyArray<string>
}

/** Runs a test with the service; the user's own folders are "home" and "config" below the root. */
const run = <A, E>(
  { root, directory = "", instructions = [] }: Place,
  test: (instruction: Instruction.Interface) => Effect.Effect<A, E>,
) => {
  const config = Layer.mock(Config.Service, { get: () => Effect.succeed({ instructions }) })
  // Without this, instruction files of whoever runs the tests would turn up in the results.
  const user = { ...Global.Path, home: join(root, "home"), config: join(root, "config") }
  return Effect.flatMap(Instruction.Service, test).pipe(
    Effect.provide(
      LayerNode.compile(Instruction.node, [
        [Config.node, config],
        [Global.node, Layer.succeed(Global.Service, user)],
      ]),
    ),
    inInstance(join(root, directory), root),
  )
}

/**
 * Each file holds its own name and an exclamation mark, such as "src/AGENTS.md!", so a text tells
 * which file it came from.
 */
const files = (...names: ReadonlyArray<string>) => folder(Object.fromEntries(names.map((name) => [name, `${name}!`])))

describe("the system prompt's files", () => {
  const own = ["config/AGENTS.md", "home/.claude/CLAUDE.md"]
  // The names compete across all directories: as `AGENTS.md` exists, the nearer `a/b/CLAUDE.md`
  // and the `CONTEXT.md` at the root are both left out.
  const nested = ["AGENTS.md", "a/AGENTS.md", "a/b/CLAUDE.md", "CONTEXT.md"]
  // The dot files show a difference: a relative pattern finds `a/docs/.3.md`, while one below the
  // home folder passes over `home/x/.hidden.md`.
  const docs = ["docs/2.md", "docs/1.md", "a/docs/.3.md", "config/docs/4.md", "home/rules.md", "home/x/.hidden.md"]
  const off = { ZODEZIDEZ_DISABLE_CLAUDE_CODE: "true" }

  it.live.each<
    readonly [
      string,
      ReadonlyArray<string>,
      Partial<Place> & { readonly env?: Record<string, string> },
      ReadonlyArray<string>,
    ]
  >([
    ["the user's first", own, {}, ["config/AGENTS.md"]],
    ["the user's second", own.slice(1), {}, ["home/.claude/CLAUDE.md"]],
    ["none of another program's", [...own.slice(1), "CLAUDE.md", "CONTEXT.md"], { env: off }, ["CONTEXT.md"]],
    ["one name, nearest first", nested, { directory: "a/b" }, ["a/AGENTS.md", "AGENTS.md"]],
    [
      "configured patterns, upwards and in a stable order",
      docs,
      {
        directory: "a",
        instructions: ["docs/*.md", "~/rules.md", "~/x/*.md", "https://localhost/docs/*.md", "none/*"],
      },
      ["a/docs/.3.md", "docs/1.md", "docs/2.md", "home/rules.md"],
    ],
    [
      "a file whose name would be a pattern for others",
      ["C++(17).md", "[a].md", "a.md"],
      { instructions: ["C++(17).md", "[a].md"] },
      ["C++(17).md", "[a].md"],
    ],
    [
      "nothing of the project when that is switched off",
      [...nested, ...docs],
      { instructions: ["docs/*.md"], env: { ZODEZIDEZ_DISABLE_PROJECT_CONFIG: "1" } },
      ["config/docs/4.md"],
    ],
  ])("%s", ([, names, { env = {}, ...place }, expected]) => {
    // Has to come before `run`, because the service decides on the `CLAUDE.md` names once, when it
    // is built.
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    const root = files(...names)
    // Compared as a list, since `toEqual` ignores the order of a set.
    return run({ root, ...place }, (instruction) =>
      Effect.map(instruction.systemPaths(), (paths) =>
        expect([...paths]).toEqual(expected.map((name) => join(root, name))),
      ),
    )
  })
})

it.live("the system prompt names the source of each text and leaves out what has none", () =>
  Effect.gen(function* () {
    // The missing page sends the same text with status 404, so it is the status that keeps it out.
    const server = createServer((request, response) => {
      response.writeHead(request.url === "/rules" ? 200 : 404).end("Be kind.")
    })
    yield* Effect.acquireRelease(
      Effect.promise(() => new Promise<void>((done) => server.listen(0, "127.0.0.1", done))),
      () => Effect.sync(() => server.close()),
    )
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const root = folder({ "AGENTS.md": "Test first.\n", "empty.md": "" })
    // Two of the four entries fail to load and one file is empty; none of these leaves a heading
    // without text.
    const instructions = [`${address}/missing`, `${address}/rules`, "http://", "empty.md"]
    expect(yield* run({ root, instructions }, (instruction) => instruction.system())).toEqual([
      `Instructions from: ${root}/AGENTS.md\nTest first.\n`,
      `Instructions from: ${address}/rules\nBe kind.`,
    ])
  }),
)

/** A history with one read that brought these files along. */
const history = (loaded: ReadonlyArray<string>, time: object = {}, tool = "read") =>
  [
    { parts: [{ type: "tool", tool, state: { status: "completed", metadata: { loaded }, time } }] },
  ] as unknown as ReadonlyArray<WithParts>

describe("a file that is read", () => {
  const [first, second] = [MessageID.make("msg_1"), MessageID.make("msg_2")]

  it.live("brings the instructions above it along, once for each message", () => {
    // The `AGENTS.md` at the root is part of the system prompt and the walk upwards stops before
    // the root, so it is missing from all results below.
    const root = files("AGENTS.md", "src/AGENTS.md", "src/a/CONTEXT.md", "src/a/b.txt")
    const [outer, inner] = [join(root, "src/AGENTS.md"), join(root, "src/a/CONTEXT.md")]
    const target = join(root, "src/a/b.txt")
    return run({ root }, (instruction) =>
      Effect.gen(function* () {
        const resolve = (...input: Parameters<Instruction.Interface["resolve"]>) =>
          Effect.map(instruction.resolve(...input), (found) => found.map(({ filepath }) => filepath))
        // Two reads for one message at the same time. A file is claimed before it is read, so
        // together they give each file once, but which call gets which is open; hence the sorting.
        const both = yield* Effect.all([resolve([], target, first), resolve([], target, first)], {
          concurrency: "unbounded",
        })
        expect(both.flat().sort()).toEqual([outer, inner].sort())
        expect(yield* resolve([], target, first)).toEqual([])
        // Once the claims are forgotten, the same call gives both files again, the nearest first.
        yield* instruction.clear(first)
        expect(yield* instruction.resolve([], target, first)).toEqual([
          { filepath: inner, content: `Instructions from: ${inner}\nsrc/a/CONTEXT.md!` },
          { filepath: outer, content: `Instructions from: ${outer}\nsrc/AGENTS.md!` },
        ])
        // Another message has its own claims, so here it is the history that holds back the inner
        // file.
        expect(yield* resolve(history([inner]), target, second)).toEqual([outer])
        yield* instruction.clear(second)
        // The pruned read no longer counts, yet the inner file is still left out, because it is
        // itself the file being read.
        expect(yield* resolve(history([inner], { compacted: 1 }), inner, second)).toEqual([outer])
        // No directory above this file lies inside the project, so there is nothing to bring
        // along.
        expect(yield* resolve([], join(root, "../elsewhere/b.txt"), second)).toEqual([])
      }),
    )
  })

  it("is recognised in the history", () => {
    // "b" was loaded twice and is given once; "c" is ignored because it came from another tool
    // than `read`.
    expect([
      ...Instruction.extract([...history(["a", "b"]), ...history(["b"]), ...history(["c"], {}, "bash")]),
    ]).toEqual(["a", "b"])
  })
})
