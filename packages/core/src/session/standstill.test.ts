/*
 * Plays made-up turns against Course and checks when it calls a turn stuck, when it would ask the
 * user about a loop, and what resets or permits that. Steps are written as short strings, which
 * step turns into calls and follow feeds to one Course in order. For each step the questions are
 * put before its calls are added, so an expected number is the count of steps already taken. The
 * tables list turns that must be stopped and turns that must be left alone; the tests after them
 * cover the reason given, the comparison of calls and the user's consent.
 */
import { describe, expect, it } from "vitest"
import { type Call, Course, callOf, FAILURES, STANDSTILL } from "./standstill.ts"

/** Written as "tool=outcome" for each call; without an outcome it has failed. */
const step = (text: string, seconds = 0): ReadonlyArray<Call> =>
  text.split(" ").flatMap((call) => {
    // "read=x" is the request "read" with the outcome "x", and "read" alone has failed. An empty
    // string gives a request without text and so a step without calls. Blanks part the calls, so
    // no outcome may hold one.
    const [request = "", outcome] = call.split("=")
    // The description differs each time, so the cases that repeat a call also show that it does
    // not make the call a new one.
    const made = callOf(
      "tool",
      { request, description: `${Math.random()}` },
      outcome === undefined ? outcome : { text: outcome },
    )
    return request ? [{ ...made, seconds }] : []
  })

/**
 * After how many steps a turn is ended, and after how many the user is asked about the next call. A step that takes a minute
 * is written as "call=outcome @60", and one that changes a file as "call=outcome >file".
 */
const follow = (steps: ReadonlyArray<string>) => {
  const course = new Course()
  course.begin("prompt")
  const ends: { stuck?: number; asked?: number } = {}
  for (const [index, text] of steps.entries()) {
    // "write3=ok >file3" gives the call "write3=ok", 0 seconds and the file "file3". The s flag
    // lets the dot match line breaks; without it an outcome of several lines would not match at
    // all, and the step would come out empty.
    const [, made = "", seconds = "0", file] = /^(.*?)(?: @(\d+))?(?: >(.+))?$/s.exec(text) ?? []
    const calls = step(made, Number(seconds))
    // Only the first index is kept, while the steps run on to the end. With "read=x" each time,
    // steps 0 to 20 are in when the answer first comes, hence 21.
    if (course.standstill()) ends.stuck ??= index
    if (calls.some((call) => course.isLoop(`${index}`, call, calls))) ends.asked ??= index
    course.add(`${index}`, calls, file === undefined ? [] : [file])
  }
  return ends
}

/**
 * The # becomes the number of the step, not of the round: two rounds of "read#" and "edit#" give
 * read0, edit1, read2, edit3.
 */
const times = (count: number, ...steps: ReadonlyArray<string>) =>
  Array.from({ length: count * steps.length }, (_, index) => steps[index % steps.length]!.replaceAll("#", `${index}`))
const letters = [..."abcdefghijklmnopqrstuvwxyz"]
/** The letters of both sizes in another order each time. */
const orders = Array.from({ length: 100 }, (_, index) => {
  // Shuffles without chance, so that the expected numbers hold on each run. As 101 is prime and
  // the factor runs from 1 to 100, no factor sends all letters to the same place. For the first
  // order "a" lands on 16 and "A" on 84.
  const place = (letter: string) => ((index + 1) * letter.charCodeAt(0) ** 2) % 101
  return [...letters, ...letters.map((letter) => letter.toUpperCase())].toSorted((a, b) => place(a) - place(b))
})

// The two numbers are the steps before the end and before the first question. Where both are
// given, the question comes first, which leaves the user time to answer. Undefined means that the
// turn ends without one.
describe("a turn gets nowhere that", () => {
  it.each<readonly [what: string, steps: ReadonlyArray<string>, stuck: number, asked: number | undefined]>([
    ["repeats a call", times(30, "read=x"), 21, 13],
    ["repeats two in turn", times(20, "read=x", "list=y"), 23, 15],
    ["repeats a long round", times(20, ...letters.map((name) => `${name}=x`)), 71, 63],
    ["repeats a call that tells the time", times(40, "run=took#ms"), 21, 13],
    ["fails in another temporary folder each time", letters.map((name) => `run=no:/tmp/app-${name}/x`), 21, 13],
    ["only counts", times(60, "next=item,#"), 41, 25],
    ["watches a build that hangs", [...times(30, "build=#/99"), ...times(30, "build=30/99")], 51, 43],
    ["watches what goes up and down", times(200, "load=#/99"), 140, 124],
    ["finds the same in another order", orders.map((order) => `find=${order.join("\n")}`), 21, 13],
    [
      "runs tests that only tell of some how long they took",
      orders.map((order) => `test=${order.map((name, place) => (place % 2 ? name : `${name}(1ms)`)).join("\n")}`),
      21,
      13,
    ],
    ["only fails, however it tries", times(60, "read#"), 40, undefined],
    ["waits all night for what never comes", times(700, "build=busy @60"), 621, 373],
    ["fills the disk with files", times(2000, "write#=ok >file#"), 1599, undefined],
    ["counts its attempts", times(700, "run#=failed"), 601, undefined],
    ["calls nothing", times(30, ""), 20, undefined],
    ["makes room for the same call again and again", times(20, "read=x", "", ""), 21, 15],
  ])("%s", (_, steps, stuck, asked) => {
    // An asked that was not expected fails the comparison too, so the cases without a second
    // number prove that no question came up.
    expect(follow(steps)).toEqual({ stuck, ...(asked !== undefined && { asked }) })
  })
})

// Many of these come close to a case above but differ in one thing: an outcome that moves on, a
// changed file, or a minute between looks. The empty object demands neither an end nor a question
// at any step.
describe("a turn gets somewhere that", () => {
  it.each<readonly [what: string, steps: ReadonlyArray<string>]>([
    ["runs the same checks after each edit", times(20, "edit#=ok", "test=failed", "lint=failed", "types=failed")],
    ["reads everything again after a compaction", [...letters, "", ...letters].map((name) => name && `${name}=x`)],
    ["asks a build a few times whether it is done", [...times(6, "build=busy"), "build=done"]],
    ["watches a build go on", [...times(90, "build=#/90"), "build=done", ...times(50, "tests=#% @3"), "tests=passed"]],
    ["looks once a minute at a build that says nothing", times(40, "sleep= @60", "build=busy")],
    ["looks once a minute at what only counts", times(300, "log=step_# @60")],
    ["looks in many places", times(39, "read#")],
    ["reads and changes one numbered file after the other", times(400, "read#=old", "edit#=ok >page#")],
    ["turns one page after another", letters.map((page) => `next=${page}`)],
    ["watches the end of a log", letters.map((_, index) => `log=${letters.slice(index, index + 5)}`)],
    [
      "takes one case after the other",
      letters.map(
        (name, index) => `next=${name},${["refund", "bill"][index % 2]},${["ru", "en", "de"][index % 3]},new`,
      ),
    ],
    ["watches jobs end", letters.map((_, index) => `jobs=${letters.slice(index)}`)],
    ["watches a build beside a spinner", letters.map((name, index) => `build=${name},${"|/-"[index % 3]}`)],
    ["fails a few times, and then does not", times(5, "edit#", "edit#", "edit#", "edit#", "read=x", "edit#=ok")],
  ])("%s", (_, steps) => expect(follow(steps)).toEqual({}))
})

// The first fails with a new request each time, the second succeeds with the same one. Both end,
// but for different reasons.
it.each([
  ["read#", FAILURES],
  ["read=x", STANDSTILL],
])("says why it is ended: %s", (text, reason) => {
  const course = new Course()
  for (const [index, each] of times(60, text).entries()) course.add(`${index}`, step(each))
  expect(course.standstill()).toBe(reason)
})

// The values differ in a tab against two spaces and in a leading blank, and the fields are
// swapped. Both calls have failed, so the outcome plays no part.
it("takes a call for the same whatever its blanks and the order of its fields", () => {
  const [one, other] = [callOf("edit", { from: "a\n  b", to: "c" }), callOf("edit", { to: " c", from: "a\n\tb" })]
  expect(one).toEqual(other)
})

it("goes on as long as the user wants it to", () => {
  const course = new Course()
  course.begin("prompt")
  const calls = step("build=busy")
  const asked: Array<number> = []
  // Lives outside run, so the second run goes on with fresh step ids from 30 instead of using old
  // ones again.
  let index = 0
  const run = (consent: "once" | "always") => {
    // The end is fixed once, at 30 steps further on. A standstill breaks off earlier and would
    // show in the index.
    for (const end = index + 30; index < end && !course.standstill(); index++) {
      const id = `${index}`
      if (course.isLoop(id, calls[0]!, calls)) {
        asked.push(index)
        course.agree(id, consent)
        // One answer is for all calls of a step.
        expect(course.isLoop(id, calls[0]!, calls)).toBe(false)
      }
      course.add(id, calls)
    }
  }
  run("once")
  // Consent for once lasts 13 more steps, from 13 to 26. It also holds off the end, which would
  // come after 21 steps without an answer.
  expect([asked, index]).toEqual([[13, 26], 30])
  run("always")
  expect(index).toBe(60)
  // A new prompt starts the count afresh: the call made 60 times before is no loop now.
  course.begin("another")
  expect(course.isLoop("new", calls[0]!, calls)).toBe(false)
})
