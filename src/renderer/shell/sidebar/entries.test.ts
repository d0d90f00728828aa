/*
 * Runs groupSidebarEntries over one mixed list of projects and chats, and checks the order, the
 * pinned split and the active and running flags in a single comparison.
 */
import { expect, it } from "vitest"
import { chatInfo, chatProject } from "../../testing/records.ts"
import { groupSidebarEntries } from "./entries.ts"

it("sorts projects by name and their chats, wherever those work, by age; without a project only pinned ones stay", () => {
  // One folder lies below /shop and one outside it; the chats of both belong to the shop group.
  const worktrees = ["/shop/packages/ui", "/trees/fix"]
  const projects = [chatProject("/shop", { worktrees }), chatProject("/Blog"), chatProject("/api")].map((project) => ({
    ...project,
    pinned: project.name === "api",
  }))
  const chat = (id: string, directory: string, activityAt: number, pinned = false) => ({
    ...chatInfo(id, { directory, activityAt }),
    pinned,
  })
  // "undated" is pinned but stays with its project, last because its time is 0. "hidden" and
  // "kept" work in a folder of no listed project.
  const chats = [
    chat("undated", "/shop", 0, true),
    chat("old", "/shop", 1),
    chat("new", "/shop", 2),
    chat("below", "/shop/packages/ui", 5),
    chat("worktree", "/trees/fix", 6),
    chat("hidden", "/gone", 3),
    chat("kept", "/gone", 4, true),
  ]
  expect(groupSidebarEntries(projects, chats, [chats[1]!], chats[2])).toMatchObject({
    pinnedProjects: [{ name: "api" }],
    unpinnedProjects: [
      { name: "Blog", chats: [] },
      {
        name: "shop",
        chats: [
          { id: "worktree" },
          { id: "below" },
          { id: "new", active: true },
          { id: "old", running: true },
          { id: "undated" },
        ],
      },
    ],
    pinnedChats: [{ id: "kept", active: false, running: false }],
  })
})
