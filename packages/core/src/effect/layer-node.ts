// The dependency graph in which every service is declared. A node binds a service to its implementation and to the
// nodes it needs; `compile` turns a tree of nodes into one layer, after replacements and hoisting.
import { type Context, Layer } from "effect"

type AnyLayer = Layer.Layer<never, any, any>
type AnyService = Context.Key<any, any>

interface Common<A, E> {
  readonly name: string
  readonly dependencies: ReadonlyArray<Node>
  readonly tag?: string | undefined
  /** What the node provides and how building it can fail; exists for the compiler only. */
  readonly "~types"?: { readonly provides: A; readonly error: E }
}

/** A service bound to its implementation. */
export interface LayerNode<out A = any, out E = any> extends Common<A, E> {
  readonly kind: "layer"
  readonly service?: AnyService | undefined
  readonly implementation: AnyLayer
}

/** A placeholder for a service whose implementation a replacement supplies later. */
export interface UnboundNode<out A = any> extends Common<A, never> {
  readonly kind: "unbound"
  readonly service: AnyService
}

/** A list of nodes with no service of its own. */
export interface GroupNode<out A = any, out E = any> extends Common<A, E> {
  readonly kind: "group"
}

export type Node<A = any, E = any> = LayerNode<A, E> | UnboundNode<A> | GroupNode<A, E>

export type Provides<N> = N extends { readonly "~types"?: { readonly provides: infer A } } ? A : never
export type Failure<N> = N extends { readonly "~types"?: { readonly error: infer E } } ? E : never

/** Swaps every node of the source's name for another node, or for a bare implementation without dependencies. */
export type Replacement = readonly [source: Node, replacement: Node | AnyLayer]

interface Input<A, E, R, Deps extends ReadonlyArray<Node>> {
  readonly service?: AnyService
  readonly name?: string
  readonly layer: Layer.Layer<A, E, R>
  /** Every service that the layer requires must come from one of these. */
  readonly deps: [Exclude<R, Provides<Deps[number]>>] extends [never]
    ? Deps
    : { readonly "missing from deps": Exclude<R, Provides<Deps[number]>> }
}

type Maker = <A, E, R, const Deps extends ReadonlyArray<Node> = readonly []>(
  input: Input<A, E, R, Deps> & ({ readonly service: AnyService } | { readonly name: string }),
) => LayerNode<A, E | Failure<Deps[number]>>

const maker =
  (tag: string | undefined): Maker =>
  (input) => ({
    kind: "layer",
    name: input.service?.key ?? input.name!,
    service: input.service,
    implementation: input.layer,
    dependencies: input.deps as ReadonlyArray<Node>,
    tag,
  })

export const make: Maker = maker(undefined)

export const unbound = <I, S>(service: Context.Key<I, S>, tag?: string): UnboundNode<I> => ({
  kind: "unbound",
  name: service.key,
  service,
  dependencies: [],
  tag,
})

export const group = <const Nodes extends ReadonlyArray<Node>>(
  nodes: Nodes,
): GroupNode<Provides<Nodes[number]>, Failure<Nodes[number]>> => ({ kind: "group", name: "group", dependencies: nodes })

/** Declares tags by name, each with the tags that its nodes may depend on. The lists document; nothing checks them. */
export const tags = <const Tags extends Record<string, ReadonlyArray<string>>>(declared: Tags) => ({
  values: Object.fromEntries(Object.keys(declared).map((tag) => [tag, tag])) as { readonly [K in keyof Tags]: K },
  make: (tag: keyof Tags & string) => maker(tag),
})

const cycle = (path: ReadonlyArray<Node>, node: Node) => {
  const names = [...path.slice(path.indexOf(node)), node].map((each) => each.name)
  return new Error(`Cycle detected in layer tree: ${names.join(" -> ")}`)
}

/**
 * Visits nodes depth first, each once. `resolve` may put another node in a node's place; the visitor alone decides
 * which children are visited, and in which order.
 */
const walker = <T>(visitor: (node: Node, visit: (child: Node) => T) => T, resolve = (node: Node) => node) => {
  const cache = new Map<Node, T>()
  const path: Array<Node> = []
  const visit = (node: Node): T => {
    const target = resolve(node)
    if (cache.has(target)) return cache.get(target)!
    if (path.includes(target)) throw cycle(path, target)
    path.push(target)
    try {
      const result = visitor(target, visit)
      cache.set(target, result)
      return result
    } finally {
      path.pop()
    }
  }
  return visit
}

const flatten = (node: Node): ReadonlyArray<Node> =>
  node.kind === "group" ? node.dependencies.flatMap(flatten) : [node]

const withDependencies = (node: Node, dependencies: ReadonlyArray<Node>): Node =>
  dependencies.every((dependency, index) => dependency === node.dependencies[index]) ? node : { ...node, dependencies }

const isNode = (value: Node | AnyLayer): value is Node => "kind" in value && "dependencies" in value

const replacementNode = (source: Node, replacement: Node | AnyLayer): Node => {
  const node: Node = isNode(replacement)
    ? replacement
    : {
        kind: "layer",
        name: source.name,
        service: source.kind === "group" ? undefined : source.service,
        implementation: replacement,
        dependencies: [],
        tag: source.tag,
      }
  if (node.name !== source.name) throw new Error(`Cannot replace ${source.name} with ${node.name}`)
  if (node.tag !== source.tag) throw new Error(`Cannot replace ${source.name} across tags`)
  return node
}

type Replacements = ReadonlyMap<string, Node>

/** Swaps every dependency below the root, at any depth; the root itself stays. */
const rewriteDependencies = (root: Node, replacements: Replacements): Node => {
  if (replacements.size === 0) return root
  return walker<Node>((node, visit) =>
    withDependencies(
      node,
      node.dependencies.map((dependency) => visit(replacements.get(dependency.name) ?? dependency)),
    ),
  )(root)
}

const replacementMap = (list: ReadonlyArray<Replacement> = []): Replacements => {
  const map = new Map<string, Node>()
  for (const [source, replacement] of list) {
    const node = rewriteDependencies(replacementNode(source, replacement), map)
    // Earlier replacements that need this service get the new node too.
    const latest = new Map([[source.name, node]])
    for (const [name, earlier] of map) map.set(name, rewriteDependencies(earlier, latest))
    map.set(source.name, node)
  }
  return map
}

const resolver = (replacements: Replacements) => (node: Node) => replacements.get(node.name) ?? node

/** Whether this very placeholder can be reached from the root. */
export const hasUnbound = (root: Node, source: Node): boolean => {
  if (source.kind !== "unbound") throw new Error(`Cannot check non-unbound layer node: ${source.name}`)
  return walker<boolean>((node, visit) => node === source || node.dependencies.some(visit))(root)
}

/** Takes every node of a tag out of a tree, so that trees built one by one can share what the tag stands for. */
export const hoist = (root: Node, tag: string, replacements?: ReadonlyArray<Replacement>) => {
  const map = replacementMap(replacements)
  const taken = new Map<string, Node>()
  const take = walker<Node>((node, visit) => {
    if (node.kind !== "group" && node.tag === tag) {
      if (taken.has(node.name)) throw new Error(`Tag ${tag} has conflicting implementations for ${node.name}`)
      taken.set(node.name, rewriteDependencies(node, map))
      return group([])
    }
    return node.kind === "unbound" ? node : { ...node, dependencies: node.dependencies.map(visit) }
  }, resolver(map))
  return { node: take(root), hoisted: group([...taken.values()]) }
}

/** One layer that provides the services of the root's top-level nodes; what those depend on stays inside. */
export const compile = <N extends Node>(
  root: N,
  replacements?: ReadonlyArray<Replacement>,
): Layer.Layer<Provides<N>, Failure<N>> => {
  const build = walker<AnyLayer>(
    (node, visit) => {
      if (node.kind === "unbound") throw new Error(`Unbound layer node: ${node.name}`)
      if (node.kind === "group") throw new Error("A group is expanded before it is built")
      const [first, ...rest] = node.dependencies.flatMap(flatten).map(visit)
      return first ? Layer.provide(node.implementation, Layer.mergeAll(first, ...rest)) : node.implementation
    },
    resolver(replacementMap(replacements)),
  )
  // Each top-level node may also use the services of those before it.
  const layer = flatten(root)
    .map(build)
    .reduce((before, next) => Layer.provideMerge(next, before), Layer.empty)
  return layer as Layer.Layer<any, Failure<N>>
}
