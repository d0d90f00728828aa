// Runs a plain, stateful reader over a stream: bytes into frames, frames into events. It works a chunk at a time, since
// an effect for every token would cost more than reading it.
import { Stream } from "effect"
import { failWith } from "../protocols/shared.ts"
import type { LLMError } from "../schema/errors.ts"

export interface Reader<In, Out> {
  /** Appends what the item gives, and answers true to stop reading. What came before a throw is still emitted. */
  readonly read: (item: In, output: Array<Out>) => boolean | undefined
  /** Runs last, unless the stream failed. */
  readonly end?: () => ReadonlyArray<Out>
}

export const transduce = <In, Out>(
  input: Stream.Stream<In, LLMError>,
  makeReader: () => Reader<In, Out>,
): Stream.Stream<Out, LLMError> =>
  Stream.suspend(() => {
    const reader = makeReader()
    let stopped = false
    let failure: { readonly thrown: unknown } | undefined

    const readChunk = (chunk: ReadonlyArray<In>) => {
      const output: Array<Out> = []
      try {
        stopped = chunk.some((item) => reader.read(item, output))
      } catch (thrown) {
        stopped = true
        failure = { thrown }
      }
      return output
    }
    const last = () => (failure ? Stream.fromEffect(failWith(failure.thrown)) : Stream.fromArray(reader.end?.() ?? []))

    return Stream.chunks(input).pipe(
      Stream.map(readChunk),
      Stream.takeUntil(() => stopped),
      Stream.flattenIterable,
      Stream.concat(Stream.suspend(last)),
    )
  })
