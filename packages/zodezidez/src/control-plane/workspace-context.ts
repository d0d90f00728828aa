// The workspace of a piece of work. It lives in `effect`, where the folders below this one can reach it.
export * from "../effect/workspace-context.ts"
