/*
 * Runs the registry against whole projects: which tools a step is offered, which registration
 * answers a call, and what becomes of an output that is too long. `project` supplies a first step
 * and a `settle` that takes another materialization as its third argument. Registrations last as
 * long as their scope, so the order of registering, materializing and closing decides what each
 * call meets. The table of previews needs no project.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Context, Effect, Exit, Schema, Scope } from "effect"
import { expect } from "vitest"
import * as Global from "../global.ts"
import { project, rule } from "../testing/tools.ts"
import * as ApplicationTools from "./application-tools.ts"
import * as ToolOutputStore from "./output-store.ts"
import { fits, preview } from "./preview.ts"
import type { Materialization } from "./registry.ts"
import * as Tool from "./tool.ts"

/**
 * A tool that takes no input and gives back a fixed value. The value is encoded by `output` only
 * when called, so a wrong one can be registered and fails later.
 */
const answering = (value: unknown, output: Schema.Codec<any, any> = Schema.Unknown) =>
  Tool.make({ description: "", input: Schema.Struct({}), output, execute: () => Effect.succeed(value) })

const names = ({ definitions }: Materialization) => definitions.map(({ name }) => name).join(" ")

it.live("offers the tools that the rules don't deny altogether", () =>
  Effect.gen(function* () {
    const { registry, step, settle } = yield* project()
    const all = "apply_patch bash edit glob grep question read skill todowrite webfetch websearch write"
    // Sorted, because the tools come in the order of their registration.
    expect(names(step).split(" ").toSorted().join(" ")).toBe(all)
    // Another order would cost every conversation its provider's cache.
    expect(names((yield* project()).step)).toBe(names(step))
    // A rule for some commands only leaves bash on offer, since other commands may still run.
    expect(names(yield* registry.materialize([rule("deny", "bash", "git *")]))).toBe(names(step))
    expect(names(yield* registry.materialize([rule("deny", "edit")]))).not.toMatch(/apply_patch|edit|\bwrite/)
    // The later rule wins over the general denial, so read alone is left.
    const reading = yield* registry.materialize([rule("deny"), rule("allow", "read")])
    expect(names(reading)).toBe("read")
    // A call is looked up among the offered tools, so a withheld one is refused like a name that
    // doesn't exist.
    expect(yield* settle("bash", {}, reading)).toEqual({ result: { type: "error", value: "Unknown tool: bash" } })

    const schemaOf = (name: string) => step.definitions.find((each) => each.name === name)!.inputSchema
    for (const { inputSchema } of step.definitions) expect(inputSchema.type).toBe("object")
    // The key is given as an array because its name holds a dot, which a plain string would split
    // into a path.
    expect(schemaOf("question").$defs).toHaveProperty(["QuestionV2.Option"])
    expect(schemaOf("webfetch").required).toEqual(["url"])
    expect(JSON.stringify(schemaOf("webfetch"))).toMatch(/Defaults to markdown.*maximum: 120/)
  }),
)

it.live("a later registration hides an earlier one while it lasts", () =>
  Effect.gen(function* () {
    const { registry, context, settle, written } = yield* project()
    yield* Context.get(context, ApplicationTools.Service).register({
      mine: answering("application"),
      own: answering(1),
    })
    // A scope of its own, so that these two registrations can end in the middle of the test.
    const scope = yield* Scope.make()
    yield* Scope.provide(registry.register({ mine: answering("location"), read: answering("later") }), scope)
    const during = yield* registry.materialize()
    // Application tools are listed first. "mine" keeps its place there although the location's
    // registration now answers for it.
    expect(names(during)).toMatch(/^mine own /)
    expect((yield* settle("mine", {}, during)).result).toEqual({ type: "text", value: "location" })
    // A number yields no text part, so the model gets the value as JSON; the string above came as
    // text.
    expect((yield* settle("own", {}, during)).result).toEqual({ type: "json", value: 1 })
    expect(written()).toBeUndefined()

    yield* Scope.close(scope, Exit.void)
    // The step was offered the registration that has just ended. Its call is refused rather than
    // passed on to the built-in read, which the model was not shown.
    expect((yield* settle("read", {}, during)).result.value).toBe("Stale tool call: read")
    // The built-in read is current again, and its schema turns down an input without its fields.
    expect((yield* settle("read", {})).result.value).toMatch(/^Invalid tool input: /)
    expect((yield* settle("mine", {}, yield* registry.materialize())).result.value).toBe("application")

    // A digit in front, a dot, and 65 characters where a letter and up to 63 more are allowed.
    for (const name of ["1a", "a.b", "a".repeat(65)]) {
      const refused = yield* Effect.flip(registry.register({ fine: answering(1), [name]: answering(1) }))
      expect(refused.message).toBe(`Invalid tool name: ${name}`)
    }
    // One bad name keeps out the valid one registered beside it, though the scope of the test is
    // still open.
    expect(names(yield* registry.materialize())).not.toContain("fine")
  }),
)

it.live("saves an output over the configured limits, and refuses one that breaks its schema", () =>
  Effect.gen(function* () {
    // The settings are merged one by one: the 6 lines of the first file stay, and 900 bytes from
    // the second replace its 1.
    const { registry, settle } = yield* project({
      "zodezidez.json": '{"tool_output":{"max_lines":6,"max_bytes":1}}',
      ".zodezidez/zodezidez.json": '{"tool_output":{"max_bytes":900}}',
    })
    // Printed with indentation this takes 1 + 5 + 1 = 7 lines, one more than allowed.
    const long = [1, 2, 3, 4, 5]
    yield* registry.register({ long: answering(long), broken: answering(1, Schema.String) })
    const step = yield* registry.materialize()
    const { result, output, outputPaths: [path] = [] } = yield* settle("long", {}, step)
    expect(result).toEqual({ type: "text", value: `[\n\n... output truncated; full content saved to ${path} ...\n\n]` })
    // Only the text for the model is shortened; the structured value stays whole.
    expect(output?.structured).toEqual(long)
    expect(readFileSync(path!, "utf8")).toBe(JSON.stringify(long, null, 2))
    expect((yield* settle("broken", {}, step)).result.value).toMatch(/^Tool returned an invalid value for its output/)
  }),
)

// In the third row each letter has two bytes: 40 bytes are cut to 4 + 2 + 4 + 2 + 4 = 16, within
// 18 and with no letter split. Where there is no room for text the mark stands alone, and in the
// last row it is itself cut to three bytes.
it.each([
  { text: "1\n2\n3\n4\n5\n6\n7\n8", maxLines: 7, maxBytes: 99, shown: "1\n2\n\nMARK\n\n8" },
  { text: "1\n2\n3\n4\n5\n6", maxLines: 5, maxBytes: 99, shown: "1\n\nMARK" },
  { text: "ж".repeat(20), maxLines: 9, maxBytes: 18, shown: "жж\n\nMARK\n\nжж" },
  { text: "1\n2\n3\n4\n5", maxLines: 4, maxBytes: 99, shown: "MARK" },
  { text: "long", maxLines: 9, maxBytes: 3, shown: "MAR" },
])("a preview keeps to the limits: $shown", ({ text, shown, ...limits }) => {
  expect(preview(text, "MARK", limits)).toBe(shown)
  // The first half proves that each row really breaks a limit, so that there is something to
  // shorten.
  expect([fits(text, limits), fits(shown, limits)]).toEqual([false, true])
})

it.live("removes saved outputs after a week, and nothing else", () =>
  Effect.gen(function* () {
    const { context } = yield* project()
    const directory = join(Global.Path.data, "tool-output")
    mkdirSync(directory, { recursive: true })
    // One on each side of the seven days, and an old one without the prefix "tool_", which has to
    // stay.
    for (const [name, days] of Object.entries({ tool_old: 8, tool_new: 6, other_old: 8 })) {
      const time = new Date(Date.now() - days * 86_400_000)
      writeFileSync(join(directory, name), "")
      // Age is judged by the time of modification, so it is set back here.
      utimesSync(join(directory, name), time, time)
    }
    yield* Context.get(context, ToolOutputStore.Service).cleanup()
    // Looks only at the names made above, as the directory may hold other outputs.
    expect(readdirSync(directory).filter((name) => /_(old|new)$/.test(name))).toEqual(["other_old", "tool_new"])
  }),
)
