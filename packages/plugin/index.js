// All else here is a type: plugins import it with `import type`, and nothing is left of that when they run.
export const define = (plugin) => plugin
