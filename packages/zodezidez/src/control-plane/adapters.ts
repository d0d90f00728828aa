// The kinds of workspace. They live in `plugin`, which registers them.
export * from "../plugin/workspace-adapters.ts"
