/** The parts of the package manager's own libraries that the engine uses; they bring no types of their own. */
declare module "npm-package-arg" {
  interface Result {
    /** Absent for addresses, paths and repositories, and for an alias that gives no name. */
    readonly name?: string | null
    readonly raw: string
    /** What follows the name, "*" when nothing does. */
    readonly rawSpec: string
    /** What an alias stands for. */
    readonly subSpec?: Result
  }
  /** Throws for a text that no package could have. */
  export default function parse(spec: string): Result
}

declare module "@npmcli/config" {
  export default class Config {
    constructor(options: {
      readonly definitions: object
      readonly flatten: object
      readonly nerfDarts: ReadonlyArray<string>
      readonly shorthands: object
      readonly npmPath: string
      readonly cwd: string
      readonly env: NodeJS.ProcessEnv
      readonly argv: ReadonlyArray<string>
      readonly execPath: string
      readonly platform: NodeJS.Platform
      readonly warn: boolean
    })
    load(): Promise<void>
    readonly flat: Readonly<Record<string, unknown>>
  }
}

declare module "@npmcli/config/lib/definitions/index.js" {
  const definitions: {
    readonly defaults: Readonly<Record<string, unknown>>
    readonly definitions: object
    readonly flatten: object
    readonly nerfDarts: ReadonlyArray<string>
    readonly shorthands: object
  }
  export default definitions
}

declare module "@npmcli/arborist" {
  interface Edge {
    readonly name: string
    /** Nothing when the package is missing, as an optional one may be. */
    readonly to: { readonly path: string } | null
  }
  export class Arborist {
    constructor(options: Readonly<Record<string, unknown>>)
    reify(options: Readonly<Record<string, unknown>>): Promise<{ readonly edgesOut: ReadonlyMap<string, Edge> }>
  }
}

declare module "semver" {
  const semver: {
    /** The version in its normal form, or null for a text that is none. */
    valid(version: string): string | null
    major(version: string): number
    satisfies(version: string, range: string): boolean
  }
  export default semver
}
