// Tells the addresses that may be fetched or opened in a browser from paths and from other schemes.

export const isWebAddress = (address: string | URL) => ["http:", "https:"].includes(URL.parse(address)?.protocol ?? "")
