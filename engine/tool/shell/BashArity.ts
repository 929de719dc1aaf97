/** How many leading words of a command say what it does: `git commit -m x` is a `git commit`. */

const words = (text: string, arity: number) => text.split(" ").map((name) => [name, arity] as const)
const pairs = (text: string, arity: number) => text.split(", ").map((name) => [name, arity] as const)

export const ARITY: ReadonlyMap<string, number> = new Map([
  ...words(
    "cat cd chmod chown cp echo env export grep kill killall ln ls mkdir mv ps pwd rm rmdir sleep source tail touch unset which",
    1,
  ),
  ...words(
    "bazel brew bun cargo cdk cf cmake composer consul crictl deno docker eksctl firebase flyctl git go gradle helm heroku hugo ip kind kubectl kustomize make mc minikube mongosh mysql mvn ng npm nvm nx openssl pip pipenv pnpm poetry podman psql pulumi pyenv python rake rbenv redis-cli rustup serverless skaffold sls swift systemctl terraform tmux turbo ufw vault vercel volta wp yarn",
    2,
  ),
  ...words("aws az doctl gcloud gh sfdx", 3),
  ...pairs(
    "bun run, bun x, cargo add, cargo run, consul kv, deno task, docker builder, docker compose, docker container, docker image, docker network, docker volume, eksctl create, git config, git remote, git stash, ip addr, ip link, ip netns, ip route, kind create, kubectl kustomize, kubectl rollout, mc admin, npm exec, npm init, npm run, npm view, openssl req, openssl x509, pnpm dlx, pnpm exec, pnpm run, podman container, podman image, pulumi stack, terraform workspace, vault auth, vault kv, yarn dlx, yarn run",
    3,
  ),
])

/** The longest name in the table decides. A command that isn't there is known by its first word. */
export const prefix = (tokens: ReadonlyArray<string>): ReadonlyArray<string> => {
  const arity = ARITY.get(tokens.slice(0, 2).join(" ")) ?? ARITY.get(tokens[0] ?? "") ?? 1
  return tokens.slice(0, arity)
}
