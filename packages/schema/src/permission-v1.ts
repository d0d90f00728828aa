// The permission records of the first generation, under the name that says so.
export * from "./v1/permission.ts"
