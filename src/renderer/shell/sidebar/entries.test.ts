import { expect, it } from "vitest"
import { chatInfo, chatProject } from "../../testing/records.ts"
import { groupSidebarEntries } from "./entries.ts"

it("sorts projects by name and chats by age, and lists a chat without a project only when pinned", () => {
  const projects = ["/shop", "/Blog", "/api"].map((path) => ({ ...chatProject(path), pinned: path === "/api" }))
  const chat = (id: string, directory: string, activityAt: number, pinned = false) => ({
    ...chatInfo(id, { directory, activityAt }),
    pinned,
  })
  const chats = [
    chat("undated", "/shop", 0, true),
    chat("old", "/shop", 1),
    chat("new", "/shop", 2),
    chat("hidden", "/gone", 3),
    chat("kept", "/gone", 4, true),
  ]
  expect(groupSidebarEntries(projects, chats, [chats[1]!], chats[2])).toMatchObject({
    pinnedProjects: [{ name: "api" }],
    unpinnedProjects: [
      { name: "Blog", chats: [] },
      { name: "shop", chats: [{ id: "new", active: true }, { id: "old", running: true }, { id: "undated" }] },
    ],
    pinnedChats: [{ id: "kept", active: false, running: false }],
  })
})
