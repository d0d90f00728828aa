import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Context, Effect, Exit, Fiber, Scope } from "effect"
import { expect } from "vitest"
import * as Question from "../../question.ts"
import * as SessionTodo from "../../session/todo.ts"
import * as Skill from "../../skill.ts"
import { project, rule, sessionID } from "../../testing/tools.ts"

const questions = ["One?", "Two?"].map((question) => ({ question, header: "", options: [] }))

it.live("question waits for an answer; a dismissal or the location's end is no failure for the model", () =>
  Effect.gen(function* () {
    // The project lives in a scope of its own, so that the test can end the location while a
    // question still waits.
    const scope = yield* Scope.make()
    const { call, context, nextRequest, events } = yield* Scope.provide(project({}, { rules: [rule("allow")] }), scope)
    const service = Context.get(context, Question.Service)
    // Starts a call in the background and returns once its request is there. A rejection reaches
    // the fiber as a defect, which is turned into a value so that joining gives the error instead
    // of dying. The outcome is an effect, and waits only when it is run.
    const ask = Effect.gen(function* () {
      const fiber = yield* Effect.forkChild(Effect.catchDefect(call("question", { questions }), Effect.succeed))
      return { requestID: (yield* nextRequest).id as Question.ID, outcome: Fiber.join(fiber) }
    })
    const [answered, dismissed, left] = [yield* ask, yield* ask, yield* ask]
    const { requestID } = answered
    // A reply and a rejection for the same question run together. The first settles it and the
    // second must fail, hence true and false below.
    const both = [service.reply({ requestID, answers: [["A", "B"], []] }), service.reject(requestID)]
    const exits = yield* Effect.forEach(both, Effect.exit, { concurrency: 2 })
    expect(exits.map(Exit.isSuccess)).toEqual([true, false])
    expect(yield* answered.outcome).toBe(
      `User has answered your questions: "One?"="A, B", "Two?"="Unanswered". You can now continue with the user's answers in mind.`,
    )
    yield* service.reject(dismissed.requestID)
    expect(yield* service.list()).toEqual([
      { id: left.requestID, sessionID, questions, tool: { messageID: "msg_1", callID: "call_1" } },
    ])
    // Closing the scope must settle the third question too, or joining its fiber would wait
    // forever.
    yield* Scope.close(scope, Exit.void)
    for (const { outcome } of [dismissed, left]) expect(yield* outcome).toBeInstanceOf(Question.RejectedError)
    // The first three events belong to the three questions asked. After them come one reply and
    // one rejection: neither the late rejection of the answered question nor the end of the
    // location publishes anything.
    expect(events.slice(3).map(({ type }) => type)).toEqual(["question.v2.replied", "question.v2.rejected"])
  }),
)

it.live("todowrite replaces the session's list", () =>
  Effect.gen(function* () {
    const { call, context, events, directory } = yield* project()
    const todos = ["b", "a", "c"].map((content) => ({ content, status: "pending", priority: "low" }))
    // A full list, a shorter one and an empty one: each must take the place of the one before
    // instead of being merged with it. The order "b", "a", "c" shows that nothing is sorted.
    for (const list of [todos, todos.slice(1), []]) {
      expect(yield* call("todowrite", { todos: list })).toBe(JSON.stringify(list, null, 2))
      expect(yield* Context.get(context, SessionTodo.Service).get(sessionID)).toEqual(list)
      expect(events.at(-1)).toMatchObject({ type: "todo.updated", data: { todos: list }, location: { directory } })
    }
  }),
)

/**
 * Builds a project with two skills: "full" has a folder of its own with eleven plain files and a
 * hidden one, "lone" is a single file beside that folder. The default rule asks, so that each
 * approval is recorded.
 */
const withSkills = Effect.fnUntraced(function* (rules = [rule("ask")]) {
  const skill = (name: string) => `---\nname: ${name}\ndescription: A skill\n---\n\nDo it.\n`
  const files = Object.fromEntries([..."abcdefghijk"].map((name) => [`skills/full/${name}`, ""]))
  const world = yield* project(
    { ...files, "skills/full/SKILL.md": skill("full"), "skills/full/.hidden": "", "skills/lone.md": skill("lone") },
    { rules },
  )
  const path = AbsolutePath.make(world.path("skills"))
  yield* Context.get(world.context, Skill.Service).transform(({ source }) => source({ type: "directory", path }))
  return world
})

it.live("skill gives the text, and a sample of the files of the skill's own folder", () =>
  Effect.gen(function* () {
    const { call, path, asked } = yield* withSkills()
    const full: string = yield* call("skill", { name: "full" })
    expect(full).toContain(`# Skill: full\n\nDo it.\n\nBase directory for this skill: ${path("skills/full")}\n`)
    // The sample ends at ten names: the hidden file and "a" to "i". "j" and "k" are cut off, and
    // SKILL.md itself is not among them.
    expect(full.match(/[^/]+(?=<\/file>)/g)).toEqual([".hidden", ..."abcdefghi"])
    // A lone skill file shares its folder with others, so its neighbours are not offered as its
    // files.
    expect(yield* call("skill", { name: "lone" })).toContain("<skill_files>\n</skill_files>")
    expect(yield* call("skill", { name: "none" })).toBe("Unable to load skill none")
    // An approval is saved for the one skill by name. The unknown skill failed without a request,
    // so there are two entries, not three.
    expect(asked.map(({ save }) => save)).toEqual([["full"], ["lone"]])
  }),
)

it.live("each obeys a denial", () =>
  Effect.gen(function* () {
    const { call, events } = yield* withSkills([rule("deny")])
    expect(yield* call("question", { questions })).toBe("Permission denied: question")
    expect(yield* call("todowrite", { todos: [] })).toBe("Unable to update todos")
    expect(yield* call("skill", { name: "full" })).toBe("Unable to load skill full")
    // A denied call must stop before it changes or publishes anything.
    expect(events).toEqual([])
  }),
)
