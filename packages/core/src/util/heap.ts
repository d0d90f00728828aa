// How much garbage the server's process may hold. Each step of a long chat leaves a copy of its history behind.
import { setFlagsFromString } from "node:v8"

/**
 * Has V8 collect when the heap has grown by a quarter. Where memory is plenty it would wait for four times the live
 * size. To be called once the server listens: with other flags V8 refuses the compiled code of Node's own modules.
 */
export const limitHeapGrowth = () => setFlagsFromString("--heap-growing-percent=25")
