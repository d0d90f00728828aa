// The library's skills for Cloudflare Workers.
export const cloudflareSkills = {
  wrangler: `---
name: wrangler
description: Develop, configure and deploy Cloudflare Workers with the Wrangler command-line tool. Use before running wrangler or editing its configuration.
---

# Wrangler

Run the project's own version (npx wrangler). Flags change between versions: read --help instead of guessing.

1. Read wrangler.jsonc or wrangler.toml: entry point, compatibility date, bindings, environments.
2. Check the account with "wrangler whoami".
3. Develop with "wrangler dev". Storage is simulated locally unless a binding or a flag says remote.
4. After changing bindings, run "wrangler types". Named environments do not inherit bindings or variables.
5. Check the bundle with "wrangler deploy --dry-run". Deploy only when asked, and name the environment.
6. Watch the result with "wrangler tail". "wrangler rollback" brings back code, not data.

## Care

- Secrets go in through "wrangler secret put", locally through an ignored .dev.vars. Never put one in the
  configuration or on a command line.
- Say --local or --remote in every command that touches KV, R2 or D1. Apply migrations locally first.
- Ask before deleting a resource or changing remote data.
`,

  "workers-best-practices": `---
name: workers-best-practices
description: Write and review Cloudflare Workers code that holds up in production. Use when creating or changing a Worker, its bindings or its configuration.
---

# Workers in production

Check limits and APIs against the current documentation and the project's generated types.

- One isolate serves many requests. Keep nothing of a request or a user in module-level variables.
- Await every promise, or hand it to ctx.waitUntil. Work that must not be lost belongs in a queue or a workflow.
- Stream large bodies. Reading one whole can exhaust the isolate's memory.
- Reach storage and other Workers through bindings, not through their public addresses.
- Choose storage by consistency: KV for reads that may be stale, D1 for relational data, R2 for files, Durable Objects
  for coordination.
- Queue messages may arrive twice: make consumers idempotent.
- Keep secrets in secret bindings. Make tokens with Web Crypto and compare them in constant time.
- Give outgoing requests a time limit, and answer failures with a deliberate status.
- Move the compatibility date on purpose, and run the tests in the Workers runtime when you do.
- Switch logs on, write them structured, and keep credentials out of them.

In a review, name the file and line, what would fail in production, and the smallest fix.
`,
}
