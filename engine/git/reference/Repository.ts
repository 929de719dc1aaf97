/** Repositories as people write them: an address, `git@host:path`, `host/path`, `github:owner/repo` or `owner/repo`. */
import { join, normalize } from "node:path"
import { fileURLToPath } from "node:url"
import { conceal } from "../../foundation/log/secrets.ts"
import * as Hash from "../../foundation/lock/Hash.ts"

export interface RepositoryReference {
  /** With the port that an address names; "file" for a directory of this machine. */
  readonly host: string
  readonly path: string
  readonly segments: ReadonlyArray<string>
  readonly owner?: string
  readonly repo: string
  /** What git clones. */
  readonly remote: string
  /** For people. */
  readonly label: string
  /** With its colon; absent where no address was written. */
  readonly protocol?: string
}

export class InvalidReferenceError extends Error {
  readonly repository: string
  constructor(repository: string) {
    super("Repository must be a git URL, host/path reference, or GitHub owner/repo shorthand")
    this.repository = repository
  }
}

export class UnsupportedLocalRepositoryError extends Error {
  readonly repository: string
  constructor(repository: string) {
    super("Local file repositories are not supported")
    this.repository = repository
  }
}

const github = () => new URL(process.env["TESSARET_GITHUB_URL"] || "https://github.com")

/** Git runs programs for any other scheme. */
const protocols = new Set(["https:", "http:", "ssh:", "git:", "git+ssh:", "ssh+git:"])

const withoutSuffix = (name: string) => name.replace(/\.git$/, "")
const withSuffix = (path: string) => `${withoutSuffix(path)}.git`

/** A dash would make an option of it. */
const isHost = (host: string) =>
  /^[a-z0-9_][a-z0-9_.-]*(?::\d+)?$/i.test(host) || /^\[[0-9a-f:.]+\](?::\d+)?$/i.test(host)
const isSegment = (segment: string) => !/^(?:-|\.{1,2}$)/.test(segment) && !/[\s\\:?*"<>|\0]/.test(segment)
const looksLikeHost = (segment: string) => /[.:]/.test(segment) || segment === "localhost"

interface Parts {
  readonly host: string
  readonly segments: ReadonlyArray<string>
  readonly remote?: string
  readonly protocol?: string
}

const buildRemote = ({ host: written, segments: all, remote, protocol }: Parts): RepositoryReference | undefined => {
  const host = written.toLowerCase()
  const segments = all.map(withoutSuffix).filter(Boolean)
  const repo = segments.at(-1)
  if (repo === undefined || !isHost(host) || !segments.every(isSegment)) return undefined
  const path = segments.join("/")
  const isGithub = host === github().host
  return {
    host,
    path,
    segments,
    ...(segments.length === 2 && { owner: segments[0]! }),
    repo,
    remote: remote ?? (isGithub ? new URL(withSuffix(path), github()).href : `https://${host}/${path}.git`),
    label: isGithub && segments.length === 2 ? path : `${host}/${path}`,
    ...(protocol !== undefined && { protocol }),
  }
}

const buildFile = (address: string): RepositoryReference | undefined => {
  try {
    const path = normalize(fileURLToPath(address))
    const segments = path
      .split(/[\\/]+/)
      .filter(Boolean)
      .map((part) => part.replace(/:$/, ""))
    const repo = segments.at(-1)
    if (repo === undefined) return undefined
    return { host: "file", path, segments, repo: withoutSuffix(repo), remote: address, label: path, protocol: "file:" }
  } catch {
    return undefined
  }
}

const parseAddress = (address: string): RepositoryReference | undefined => {
  if (!URL.canParse(address)) return undefined
  const { protocol, host, pathname, password, username } = new URL(address)
  if (protocol === "file:") return buildFile(address)
  if (!protocols.has(protocol)) return undefined
  conceal(password || (protocol.startsWith("http") ? username : ""))
  const isPublic = host === github().host && !username
  const remote = isPublic ? new URL(withSuffix(pathname.replace(/\/+$/, "")), github()).href : address
  return buildRemote({ host, segments: pathname.split("/"), remote, protocol })
}

const shorthand = /^github:([^\s/]+)\/([^\s/]+)$/
const scpLike = /^(?:[^\s@/-][^\s@/]*@)?([^\s:/]+):(.+)$/

export const parse = (written: string): RepositoryReference | undefined => {
  const text = written.trim().replace(/\/+$/, "")
  const [, owner, name] = shorthand.exec(text) ?? []
  if (owner && name) return buildRemote({ host: github().host, segments: [owner, name] })
  if (text.includes("://")) return parseAddress(text)
  const [, address, path] = scpLike.exec(text) ?? []
  if (address && path) return buildRemote({ host: address, segments: path.split("/"), remote: text })
  const segments = text.split("/").filter(Boolean)
  const [host = "", ...rest] = segments
  if (rest.length > 0 && looksLikeHost(host)) return buildRemote({ host, segments: rest })
  return segments.length === 2 ? buildRemote({ host: github().host, segments }) : undefined
}

export const isRemote = ({ host }: RepositoryReference): boolean => host !== "file"

export const parseRemote = (text: string): RepositoryReference => {
  const reference = parse(text)
  if (!reference) throw new InvalidReferenceError(text)
  if (!isRemote(reference)) throw new UnsupportedLocalRepositoryError(text)
  return reference
}

export const same = (one: RepositoryReference, other: RepositoryReference): boolean =>
  one.host === other.host && one.path === other.path

/** The names that git accepts, without those that it would take for an option. */
export const validateBranch = (branch: string): void => {
  const isValid =
    /^(?!-|@$)[^\0-\x20\x7f~^:?*[\\]+$/.test(branch) &&
    !/\.\.|@\{|\/\/|^\/|\/$|\.$/.test(branch) &&
    branch.split("/").every((part) => !part.startsWith(".") && !part.endsWith(".lock"))
  if (!isValid) throw new Error(`Not the name of a branch: ${JSON.stringify(branch)}`)
}

/** None lies inside another one. */
export const cachePath = (repos: string, { host, path, repo }: RepositoryReference, branch = ""): string =>
  join(repos, `${repo.slice(0, 60)}-${Hash.fast(`${host}/${path}#${branch}`)}`)
