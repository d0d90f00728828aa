// Host and page both name a file or folder by the end of its path, which may come from a machine of another system.

/** After either separator. A root or an empty path has none. */
export const lastSegment = (path: string) => path.split(/[\\/]/).findLast(Boolean)
