/** The address of our own web site, which has none by default yet. */
export const website = () => process.env.ZODEZIDEZ_WEBSITE_URL || undefined
