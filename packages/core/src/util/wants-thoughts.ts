/**
 * Whether a model wants `reasoning_content` in every earlier answer of a chat, also of another model's that had none.
 * DeepSeek and Kimi refuse a prompt without it.
 */
export const wantsThoughts = (model: string) => /deepseek|kimi/i.test(model)
