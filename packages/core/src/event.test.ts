/*
 * Exercises the event service against a database in memory, from publishing through storage to
 * listeners, streams and replay. A durable event gets a number within its aggregate, here a
 * session, and is committed before listeners hear of it; a live event is only passed on. Several
 * tests therefore compare three views of one publish: the stored rows, the latest sequence and
 * what a listener collected. Those about timing use forked fibers with deferreds or forced yields
 * to put two tasks in a chosen order.
 */
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { SessionDurable } from "@zodezidez/schema/durable-event-manifest"
import * as SessionEvent from "@zodezidez/schema/session-event"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Cause, Context, DateTime, Deferred, Effect, Exit, Fiber, Layer, Schema, Stream } from "effect"
import { describe, expect } from "vitest"
import * as Database from "./database.ts"
import { EventTable } from "./event/sql.ts"
import * as EventV2 from "./event.ts"
import * as Location from "./location.ts"

const Live = EventV2.define({ type: "test.live", schema: { value: Schema.Finite } })
const Durable = SessionEvent.Synthetic

/**
 * Merges the database into the result, so that a test can look at the tables behind the service.
 */
const withEvents = <A, E>(test: Effect.Effect<A, E, EventV2.Service | Database.Service>) =>
  Effect.provide(test, Layer.provideMerge(EventV2.layer, Database.layerFromPath(":memory:")))

const session = SessionID.make("ses_1")
/**
 * Only the text and the session vary; the fixed time and message ID make the payload match that of
 * `serialized`.
 */
const data = (text: string | number, sessionID = session) => ({
  sessionID,
  timestamp: DateTime.makeUnsafe(0),
  messageID: SessionMessage.ID.make("msg_1"),
  text: String(text),
})
/**
 * The stored form of what `data` gives, with the time as a plain number and the version at the end
 * of the type. The ID follows from `seq` alone, so two calls with the same number but different
 * texts describe the same event with different content.
 */
const serialized = (seq: number, text: string | number = seq): EventV2.SerializedEvent => ({
  id: EventV2.ID.make(`evt_${seq}`),
  aggregateID: session,
  seq,
  type: "session.next.synthetic.1",
  data: { sessionID: session, timestamp: 0, messageID: "msg_1", text: String(text) },
})

/**
 * Gives the message of a defect. An effect that succeeds, or fails with an ordinary typed error,
 * fails the test here.
 */
const defect = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.exit(effect), (exit) => {
    expect(Exit.isFailure(exit) && Cause.hasDies(exit.cause)).toBe(true)
    return Exit.isFailure(exit) && (Cause.squash(exit.cause) as Error).message
  })

/** Collects what listeners are given: the text of each event. */
const heard = Effect.gen(function* () {
  const texts: Array<string> = []
  yield* (yield* EventV2.Service).listen((event) =>
    Effect.sync(() => {
      texts.push((event.data as { text: string }).text)
    }),
  )
  return texts
})

describe("a durable event", () => {
  it.effect("gets the next number of its aggregate and is read back by pages", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { db } = yield* Database.Service
        // An aggregate without events is at -1, so its first event gets 0.
        expect(yield* EventV2.latestSequence(db, session)).toBe(-1)
        // An event of another session must not move the numbers of this one: a, b and c still get
        // 0, 1 and 2.
        yield* events.publish(Durable, data("other", SessionID.make("ses_2")))
        for (const text of ["a", "b", "c"]) yield* events.publish(Durable, data(text))
        expect(yield* EventV2.latestSequence(db, session)).toBe(2)

        // `after` is exclusive, and undefined starts at the beginning.
        const page = (after: number | undefined, limit: number) =>
          Effect.map(
            EventV2.readAggregate(db, { aggregateID: session, after, limit, manifest: SessionDurable }),
            ({ events, hasMore }) => [events.map(({ durable }) => durable?.seq), hasMore],
          )
        expect(yield* page(undefined, 2)).toEqual([[0, 1], true])
        // A page that is exactly full does not claim more: three events with a limit of 3 give
        // false, with a limit of 2 true.
        expect(yield* page(undefined, 3)).toEqual([[0, 1, 2], false])
        expect(yield* page(0, 3)).toEqual([[1, 2], false])

        yield* events.remove(session)
        // The row that remains is the event of ses_2. The removed session starts again at 0.
        expect(yield* db.$count(EventTable)).toBe(1)
        expect((yield* events.publish(Durable, data("again"))).durable?.seq).toBe(0)
      }),
    ),
  )

  it.effect("is stored with everything that its projectors and its publisher write, or not at all", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { db } = yield* Database.Service
        const texts = yield* heard
        yield* db.run("CREATE TABLE projected (value)")
        // An effect, not a result: the query runs anew at each use. Each row arrives as an array,
        // which `flat` unwraps.
        const projected = Effect.map(db.values("SELECT value FROM projected"), (rows) => rows.flat())
        yield* events.project(Durable, ({ durable, data }) =>
          db.run(`INSERT INTO projected VALUES ('${durable.seq} ${data.text}')`),
        )
        // A commit hook is given the number of the event being stored.
        const hook = (seq: number) => db.run(`INSERT INTO projected VALUES ('hook ${seq}')`)
        const id = EventV2.ID.create()
        yield* events.publish(Durable, data("a"), { id, commit: hook })
        const refusal = new Error("refused")
        // The hook writes its row first and fails afterwards, so the rollback has something of the
        // hook's to undo besides the projector's row.
        const refusing = events.publish(Durable, data("b"), {
          commit: () => Effect.andThen(hook(1), Effect.fail(refusal)),
        })
        // `sandbox` turns the whole cause into the error and `flip` turns that into the value.
        // `toBe` then asks for the same error object, so the publisher gets the hook's failure
        // unwrapped.
        expect(Cause.squash(yield* Effect.flip(Effect.sandbox(refusing)))).toBe(refusal)
        // The ID was stored with event 0, so using it again is a defect even though the text
        // differs.
        expect(yield* defect(events.publish(Durable, data("c"), { id }))).toBe(
          `Event ${id} already exists at aggregate ses_1 sequence 0`,
        )
        // The projector writes before the hook, and neither refused publish left a row.
        expect(yield* projected).toEqual(["0 a", "hook 0"])
        // Refused events use up no number, and the listener did not hear them either.
        expect(yield* EventV2.latestSequence(db, session)).toBe(0)
        expect(texts).toEqual(["a"])
      }),
    ),
  )

  it.effect("must name its aggregate, and only it may have a commit hook", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const texts = yield* heard
        // The session ID is the field that names the aggregate of this event; the cast gets the
        // missing value past the types.
        const nameless = { ...data("a"), sessionID: undefined as never }
        expect(yield* defect(events.publish(Durable, nameless))).toBe("Expected string aggregate field sessionID")
        const hooked = events.publish(Live, { value: 1 }, { commit: () => Effect.void })
        expect(yield* defect(hooked)).toBe("Local commit hooks require a durable event")
        expect(texts).toEqual([])
      }),
    ),
  )
})

describe("inside a caller's transaction", () => {
  it.effect("nobody hears of an event before the outermost commit, nor of one that is rolled back", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { db } = yield* Database.Service
        // A marker in the publisher's context. Listeners run only after the commit, outside
        // `provideService`, and must still see the name that belonged to each publish.
        class Name extends Context.Service<Name, string>()("test/Name") {}
        const seen: Array<unknown> = []
        yield* events.listen((event) =>
          Effect.withFiber((fiber) => {
            seen.push([(event.data as { text: string }).text, Context.getOrUndefined(fiber.context, Name)])
            return Effect.void
          }),
        )
        // `runHead` ends at the first event, so a reader that is still unfinished has received
        // none.
        const read = yield* Effect.forkChild(Stream.runHead(events.durable({ aggregateID: session })))
        const publish = (text: string) => Effect.provideService(events.publish(Durable, data(text)), Name, `by ${text}`)

        yield* db.transaction((tx) =>
          Effect.gen(function* () {
            yield* publish("a")
            // Rolls back the inner transaction only. `exit` catches its failure, so the outer one
            // goes on and can still commit a and b.
            yield* Effect.exit(tx.transaction((tx) => Effect.andThen(publish("lost"), tx.rollback())))
            yield* publish("b")
            // Lets the reader run, so that the check below would notice an event shown too early.
            yield* Effect.yieldNow
            expect([seen, read.pollUnsafe()]).toEqual([[], undefined])
          }),
        )
        expect(seen).toEqual([
          ["a", "by a"],
          ["b", "by b"],
        ])
        // Here the outermost transaction itself is rolled back, so there is no commit that could
        // release the event.
        yield* Effect.exit(db.transaction((tx) => Effect.andThen(publish("lost"), tx.rollback())))
        expect(seen).toHaveLength(2)
        expect((yield* Fiber.join(read))._tag).toBe("Some")
        // Three publishes were made in the first transaction and one in the second, but only a and
        // b count: they hold 0 and 1.
        expect(yield* EventV2.latestSequence(db, session)).toBe(1)
      }),
    ),
  )
})

describe("a durable stream", () => {
  it.live("that starts while events are committed gives each once and in order", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const total = 1500
        // Yields after every seventh event, starting with the first, so that readers get their
        // turn between commits.
        const publisher = yield* Effect.forkChild(
          Effect.forEach(Array(total).keys(), (n) =>
            Effect.andThen(events.publish(Durable, data(n)), n % 7 ? Effect.void : Effect.yieldNow),
          ),
        )
        // The stream stays open for later events, so the reader must know how many to take: after
        // 4 there are 1500 - 4 - 1 = 1495, from 5 to 1499.
        const subscribe = (after: number) =>
          events.durable({ aggregateID: session, after }).pipe(
            Stream.map((event) => event.durable!.seq),
            Stream.take(total - after - 1),
            Stream.runCollect,
            Effect.forkChild,
          )
        const readers: Array<readonly [number, Fiber.Fiber<Array<number>>]> = []
        for (const after of [-1, 4, 700]) {
          readers.push([after, yield* subscribe(after)])
          // Real time has to pass between the starts, hence `it.live`; each reader then joins at
          // another point of the publishing.
          yield* Effect.sleep(3)
        }
        for (const [after, reader] of readers) {
          // Compares the whole list, so a gap, a repeat or a swap at the change from stored to new
          // events would show. For 700 it runs from 701 to 1499.
          expect(yield* Fiber.join(reader)).toEqual([...Array(total).keys()].slice(after + 1))
        }
        yield* Fiber.join(publisher)
      }),
    ),
  )

  it.live("ends with the service", () =>
    Effect.gen(function* () {
      const started = yield* Deferred.make<void>()
      const reader = yield* withEvents(
        Effect.gen(function* () {
          const events = yield* EventV2.Service
          yield* events.publish(Durable, data("a"))
          // The event is already stored when the streams start, so the durable one can deliver it
          // without another publish.
          const streams = [events.durable({ aggregateID: session }), events.all(), events.subscribe(Durable)]
          // Detached, because a child fiber would be interrupted together with its parent and
          // would not show that the streams end by themselves.
          const reader = yield* Effect.forkDetach(
            Effect.all(
              streams.map((stream) => Stream.runForEach(stream, () => Deferred.succeed(started, undefined))),
              { concurrency: 3 },
            ),
          )
          // Makes sure that a stream is being read before `withEvents` returns and closes the
          // service.
          yield* Deferred.await(started)
          return reader
        }),
      )
      // Success means that closing the service completed the three streams instead of failing or
      // interrupting them.
      expect(Exit.isSuccess(yield* Fiber.await(reader))).toBe(true)
    }),
  )
})

describe("listeners", () => {
  it.effect("hear durable events in the order of their numbers, whoever publishes them", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const order: Array<number | undefined> = []
        yield* events.listen((event) => Effect.sync(() => order.push(event.durable?.seq)))
        // A task yields after so many steps, wherever it is then: let that fall on each step of a publish.
        const tired = (left: number) =>
          Effect.gen(function* () {
            const fiber = yield* Effect.withFiber(Effect.succeed)
            // Uses up steps until `left` remain before the forced yield, so the publish that
            // follows is paused about that many steps in.
            while (fiber.currentOpCount < fiber.cache.maxOpsBeforeYield - left) yield* Effect.sync(() => {})
            yield* events.publish(Durable, data("tired"))
          })
        // Makes 150 rounds, from 5 to 154, with two events each, which gives the 300 numbers
        // expected below.
        for (let left = 5; left < 155; left++) {
          // The second publish can run while the first is paused, which is when a later number
          // might overtake an earlier one.
          yield* Effect.all([tired(left), events.publish(Durable, data("fresh"))], { concurrency: 2 })
        }
        expect(order).toEqual([...Array(300).keys()])
      }),
    ),
  )

  it.effect("can fail the publisher of a passing event, but not that of a durable one", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        // Registered before the collecting listener, so the test also shows whether a broken
        // listener keeps the next one from hearing.
        const remove = yield* events.listen(() => Effect.die(new Error("broken")))
        const texts = yield* heard
        expect(yield* defect(events.publish(Live, { value: 1 }))).toBe("broken")
        yield* events.publish(Durable, data("a"))
        // The collector missed the live event, whose delivery stopped at the defect, but got the
        // durable one in spite of it.
        expect(texts).toEqual(["a"])
        // `listen` gives back the effect that removes the listener. The live publish after it
        // succeeds again.
        yield* remove
        yield* events.publish(Live, { value: 1 })
      }),
    ),
  )

  it.effect("hear of an event whose publisher is interrupted after the commit began", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const texts = yield* heard
        const [started, gate] = [yield* Deferred.make<void>(), yield* Deferred.make<void>()]
        // Signals that the commit has begun, then holds it open until the test opens the gate.
        const commit = () => Effect.andThen(Deferred.succeed(started, undefined), Deferred.await(gate))
        const publisher = yield* Effect.forkChild(events.publish(Durable, data("a"), { commit }))
        yield* Deferred.await(started)
        // `interrupt` waits for the publisher to end, which it cannot do while the gate is closed.
        // Waiting here without a fork would hang the test.
        const interruption = yield* Effect.forkChild(Fiber.interrupt(publisher))
        // Lets the interruption reach the publisher before the gate opens.
        yield* Effect.yieldNow
        yield* Deferred.succeed(gate, undefined)
        yield* Fiber.join(interruption)
        expect(texts).toEqual(["a"])
      }),
    ),
  )
})

it.effect("a published event carries the location of the services around its publisher", () =>
  withEvents(
    Effect.gen(function* () {
      const events = yield* EventV2.Service
      const place = { directory: AbsolutePath.make("/repo"), project: {} as Location.Interface["project"] }
      const inside = Effect.provideService(events.publish(Live, { value: 1 }), Location.Service, place)
      // Only the directory goes into the event, not the project. Without a location service around
      // the publisher the property is absent.
      expect((yield* inside).location).toEqual({ directory: "/repo" })
      expect(yield* events.publish(Live, { value: 1 })).not.toHaveProperty("location")
    }),
  ),
)

it.live("a bounded stream ends when its reader falls behind", () =>
  withEvents(
    Effect.scoped(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        // Subscribes at once, within the scope, so events published before anyone reads the stream
        // are buffered.
        const stream = yield* EventV2.allBounded(events, 256)
        // Fills the buffer to its limit of 256, which is still allowed; the take below empties it
        // again.
        for (let n = 0; n < 256; n++) yield* events.publish(Live, { value: n })
        expect((yield* Stream.runCollect(Stream.take(stream, 256))).length).toBe(256)
        // One event more than fits. The overflow reaches the reader as a typed error, and
        // publishing does not fail.
        for (let n = 0; n < 257; n++) yield* events.publish(Live, { value: n })
        expect(yield* Effect.flip(Stream.runDrain(stream))).toEqual(new EventV2.SubscriberOverflow({ capacity: 256 }))
      }),
    ),
  ),
)

describe("replay", () => {
  it.effect("takes an event once, with its owner, and hands it on only when asked", () =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { db } = yield* Database.Service
        const texts = yield* heard
        // Stored but not announced, since `publish` is not set: the text 0 is missing from what
        // was heard.
        yield* events.replay(serialized(0))
        yield* events.replay(serialized(1), { publish: true })
        // The same event with its fields in reverse order; it must count as equal, not as
        // diverged.
        const again = { ...serialized(1), data: Object.fromEntries(Object.entries(serialized(1).data).reverse()) }
        // The event is already stored, so it is not announced again, but the aggregate, which had
        // no owner so far, now belongs to wrk_a.
        yield* events.replay(again, { publish: true, ownerID: "wrk_a" })
        // Skipped without an error because another owner holds the aggregate: the sequence stays
        // at 1.
        yield* events.replay(serialized(2), { publish: true, ownerID: "wrk_b" })
        expect(texts).toEqual(["1"])
        expect(yield* db.all("SELECT seq, owner_id FROM event_sequence")).toEqual([{ seq: 1, owner_id: "wrk_a" }])

        // Same number and ID as the stored event but another text, which is a defect and not a
        // repeat.
        expect(yield* defect(events.replay(serialized(1, "other")))).toBe(
          "Replay diverged at aggregate ses_1 sequence 1",
        )
        // Moves the aggregate to wrk_b, after which the event skipped above is accepted.
        yield* events.claim(session, "wrk_b")
        yield* events.replay(serialized(2), { ownerID: "wrk_b" })
        expect(yield* EventV2.latestSequence(db, session)).toBe(2)
      }),
    ),
  )

  // In the first case the list starts at 3, so index 2 should hold 3 + 2 = 5. In the third the
  // envelope names ses_2 while its data still names ses_1.
  it.effect.each<[events: Array<Partial<EventV2.SerializedEvent>>, message: string]>([
    [[{ seq: 3 }, { seq: 4 }, { seq: 6 }], "Replay sequence mismatch at index 2: expected 5, got 6"],
    [[{ seq: 0 }, { seq: 1, aggregateID: "ses_2" }], "Replay events must belong to the same aggregate"],
    [[{ seq: 0, aggregateID: "ses_2" }], "Aggregate mismatch: expected ses_2, got ses_1"],
    [[{ seq: 0, type: "session.next.synthetic.9" }], "Unknown durable event type session.next.synthetic.9"],
  ])("of %o stores nothing", ([list, message]) =>
    withEvents(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { db } = yield* Database.Service
        const replayed = events.replayAll(list.map((event) => ({ ...serialized(event.seq!), ...event })))
        expect(yield* defect(replayed)).toBe(message)
        // The second list begins with a valid event, and not even that one may remain.
        expect(yield* db.$count(EventTable)).toBe(0)
        expect(yield* events.replayAll([])).toBeUndefined()
      }),
    ),
  )
})
