// The instance of a piece of work. It lives in `effect`, where the folders below this one can reach it.
export * from "../effect/instance-context.ts"
