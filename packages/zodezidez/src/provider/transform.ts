// Fits a model call to the model's family and to the SDK package that serves it. These are the operations that the rest
// of the server calls; the folder beside this file holds the rules.
export { type CallOptions, options, providerOptions, smallOptions } from "./transform/call-options.ts"
export { reasoningVariants } from "./transform/declared-variants.ts"
export { message } from "./transform/message.ts"
export { sanitizeSurrogates } from "./transform/normalize.ts"
export { maxOutputTokens, OUTPUT_TOKEN_MAX, temperature, topK, topP } from "./transform/sampling.ts"
export { schema } from "./transform/schema.ts"
export { variants } from "./transform/variants.ts"
