// The one build cache of the process: runtimes that build through it share the services that they have in common.
import { Layer } from "effect"

export const memoMap = Layer.makeMemoMapUnsafe()
