import { expect, it } from "vitest"
import { route } from "./workspace-server.ts"

it.each([
  ["https://example.com/api/?token=1#top", "https://example.com/api/sync/replay"],
  ["https://example.com", "https://example.com/sync/replay"],
])("the route of %s is %s", (server, expected) => {
  expect(route(server, "/sync/replay").href).toBe(expected)
})
