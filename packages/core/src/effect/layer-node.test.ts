/*
 * Checks the graph compiler by counting builds. The layer of `Counter` numbers each of its builds,
 * and `Reader` and `Writer` record the number they saw while being built, so equal numbers mean a
 * shared build and a higher number means another one. Most graphs are made with `make`; the cases
 * about cycles and undeclared needs use handmade nodes, which escape the type check on `deps`.
 */
import { it } from "@effect/vitest"
import { Context, Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import * as LayerNode from "./layer-node.ts"

class Counter extends Context.Service<Counter, { readonly built: number }>()("test/Counter") {}
class Reader extends Context.Service<Reader, { readonly seen: number }>()("test/Reader") {}
class Writer extends Context.Service<Writer, { readonly seen: number }>()("test/Writer") {}

const { make, tags } = LayerNode
const shared = tags({ global: [], location: ["global"] })

/**
 * The count lives outside the layer, so a second build of the same layer would give the next
 * number. Each call starts a count of its own: the first build of `counter(20)` gives 21.
 */
const counter = (start = 0) => {
  let built = start
  return Layer.sync(Counter, () => ({ built: ++built }))
}
/**
 * Reads `Counter` during the build, which fixes `seen` from then on.
 */
const see = <I, S>(service: Context.Key<I, S>) =>
  Layer.effect(
    service,
    Effect.map(Counter, ({ built }) => ({ seen: built }) as S),
  )

/**
 * Keeps the given array itself, so a test can still add dependencies after the node exists.
 */
const named = (name: string, dependencies: Array<LayerNode.Node> = []): LayerNode.Node => ({
  kind: "layer",
  name,
  implementation: Layer.empty,
  dependencies,
})

describe("compile", () => {
  it.effect("builds a node once for all who need it, and keeps it inside", () => {
    const node = make({ service: Counter, layer: counter(), deps: [] })
    // The groups around `node` vanish when dependencies are flattened, and the empty one adds
    // nothing.
    const root = LayerNode.group([
      make({ service: Reader, layer: see(Reader), deps: [LayerNode.group([LayerNode.group([]), node])] }),
      make({ service: Writer, layer: see(Writer), deps: [node] }),
    ])
    return Effect.gen(function* () {
      expect([(yield* Reader).seen, (yield* Writer).seen]).toEqual([1, 1])
      // Dependencies are provided without being merged into the result, so `Counter` is not
      // visible from outside.
      expect((yield* Effect.serviceOption(Counter))._tag).toBe("None")
    }).pipe(Effect.provide(LayerNode.compile(root)))
  })

  it.effect("gives each top-level node the services of those before it", () => {
    // This node needs `Counter` but declares no dependency. It builds only because `Counter`
    // stands before it in the group.
    const reader: LayerNode.Node<Reader> = { ...named("test/Reader"), kind: "layer", implementation: see(Reader) }
    const root = LayerNode.group([make({ service: Counter, layer: counter(), deps: [] }), reader])
    return Effect.gen(function* () {
      expect((yield* Reader).seen).toBe((yield* Counter).built)
    }).pipe(Effect.provide(LayerNode.compile(root)))
  })

  it("names the way of a cycle", () => {
    const dependencies: Array<LayerNode.Node> = []
    const a = named("a", dependencies)
    // The loop can only be closed now, as `b` needs `a` to exist.
    dependencies.push(named("b", [a]))
    // The walk has passed root, a and b when it meets a again; the message starts at the first a
    // and so leaves out root.
    expect(() => LayerNode.compile(named("root", [a]))).toThrow("Cycle detected in layer tree: a -> b -> a")
    expect(() => LayerNode.compile(a, [[named("x"), named("x")]])).toThrow("Cycle detected in layer tree: a -> b -> a")
  })

  it("refuses a placeholder that nobody bound", () => {
    const placeholder = LayerNode.unbound(Counter)
    const root = named("root", [placeholder])
    expect(() => LayerNode.compile(root)).toThrow("Unbound layer node: test/Counter")
    expect(LayerNode.hasUnbound(root, placeholder)).toBe(true)
    // Placeholders are compared by identity, so a second one for the same service does not count.
    expect(LayerNode.hasUnbound(root, LayerNode.unbound(Counter))).toBe(false)
    expect(() => LayerNode.hasUnbound(root, root)).toThrow("Cannot check non-unbound layer node: root")
  })
})

describe("replacements", () => {
  const placeholder = LayerNode.unbound(Counter, "global")
  const reader = make({ service: Reader, layer: see(Reader), deps: [placeholder] })

  // The second entry rewrites `other` to use `counter(10)`, and the third rewrites it again to use
  // `counter(20)`. Both readers thus end at one node, whose first build gives 21.
  it.effect("bind a placeholder; the last one for a name counts, also for earlier replacements", () => {
    const writer = make({ service: Writer, layer: see(Writer), deps: [placeholder] })
    const other = make({ service: Writer, layer: see(Writer), deps: [placeholder] })
    const layer = LayerNode.compile(LayerNode.group([reader, writer]), [
      [writer, other],
      [placeholder, counter(10)],
      [placeholder, counter(20)],
    ])
    return Effect.gen(function* () {
      expect([(yield* Reader).seen, (yield* Writer).seen]).toEqual([21, 21])
    }).pipe(Effect.provide(layer))
  })

  it("keep name and tag", () => {
    const compile = (node: LayerNode.Node) => () => LayerNode.compile(reader, [[placeholder, node]])
    expect(compile(reader)).toThrow("Cannot replace test/Counter with test/Reader")
    // The placeholder has the tag global, this one has none. The name is checked before the tag.
    expect(compile(LayerNode.unbound(Counter))).toThrow("Cannot replace test/Counter across tags")
  })
})

describe("hoist", () => {
  const global = shared.make("global")
  const location = shared.make("location")

  it.effect("lets trees built one by one share the hoisted nodes", () => {
    const node = global({ service: Counter, layer: counter(), deps: [] })
    const reader = location({ service: Reader, layer: see(Reader), deps: [node] })
    const writer = location({ service: Writer, layer: see(Writer), deps: [node] })
    const sets = [reader, writer].map((each) => LayerNode.hoist(each, "global"))
    expect(sets.map((set) => set.hoisted.dependencies)).toEqual([[node], [node]])
    // `fresh` keeps the location part of each tree apart, while the hoisted part still ends in the
    // same `Counter` layer, which is built once for both.
    const build = (index: number) =>
      Layer.provide(
        Layer.fresh(LayerNode.compile(sets[index]!.node as LayerNode.Node<Reader | Writer>)),
        LayerNode.compile(sets[index]!.hoisted as LayerNode.Node<Counter>),
      )
    return Effect.gen(function* () {
      expect([(yield* Reader).seen, (yield* Writer).seen]).toEqual([1, 1])
    }).pipe(Effect.provide(Layer.merge(build(0), build(1))))
  })

  it("refuses two different nodes of one name", () => {
    // Each call makes a new object. The same object twice would be no conflict, as the walker
    // visits it once.
    const twice = () => global({ service: Counter, layer: counter(), deps: [] })
    expect(() => LayerNode.hoist(LayerNode.group([twice(), twice()]), "global")).toThrow(
      "Tag global has conflicting implementations for test/Counter",
    )
  })
})
