// How many tokens a text has, near enough: no provider's own count is used for what hasn't been sent yet.
export const CHARACTERS_PER_TOKEN = 4

export const estimate = (text: string): number => Math.round(text.length / CHARACTERS_PER_TOKEN)
