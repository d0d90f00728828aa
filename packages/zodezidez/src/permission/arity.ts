// Knows how many words of a command line name what it does, so that an "always" covers `npm run build` and not all of npm.

const table: Readonly<Record<number, string>> = {
  1: "cat cd chmod chown cp echo env export grep kill killall ln ls mkdir mv ps pwd rm rmdir sleep source tail touch unset which",
  2: `bazel brew bun cargo cdk cf cmake composer consul crictl deno docker eksctl firebase flyctl git go gradle helm heroku
    hugo ip kind kubectl kustomize make mc minikube mongosh mysql mvn ng npm nvm nx openssl pip pipenv pnpm poetry podman
    psql pulumi pyenv python rake rbenv redis-cli rustup serverless skaffold sls sst swift systemctl terraform tmux turbo
    ufw vault vercel volta wp yarn`,
  3: "aws az doctl gcloud gh sfdx",
}

/** Programs that take one word more after some of their subcommands. */
const subcommands: Readonly<Record<string, string>> = {
  bun: "run x",
  cargo: "add run",
  consul: "kv",
  deno: "task",
  docker: "builder compose container image network volume",
  eksctl: "create",
  git: "config remote stash",
  ip: "addr link netns route",
  kind: "create",
  kubectl: "kustomize rollout",
  mc: "admin",
  npm: "exec init run view",
  openssl: "req x509",
  pnpm: "dlx exec run",
  podman: "container image",
  pulumi: "stack",
  terraform: "workspace",
  vault: "auth kv",
  yarn: "dlx run",
}

const words = (text: string) => text.split(/\s+/)

/** Command prefixes with the number of leading words that name the action. */
export const ARITY: ReadonlyMap<string, number> = new Map([
  ...Object.entries(table).flatMap(([arity, names]) => words(names).map((name) => [name, Number(arity)] as const)),
  ...Object.entries(subcommands).flatMap(([name, rest]) => words(rest).map((word) => [`${name} ${word}`, 3] as const)),
])

const longest = Math.max(...[...ARITY.keys()].map((prefix) => words(prefix).length))

/** The leading words that name what a command does. */
export const prefix = (tokens: ReadonlyArray<string>): ReadonlyArray<string> => {
  for (let length = Math.min(longest, tokens.length); length > 0; length--) {
    const arity = ARITY.get(tokens.slice(0, length).join(" "))
    if (arity !== undefined) return tokens.slice(0, arity)
  }
  return tokens.slice(0, 1)
}
