/** Keeps a number within bounds. Where they cross, as in a window too small for both, `least` holds. */
export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
