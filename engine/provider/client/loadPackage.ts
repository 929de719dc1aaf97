/** Client packages that don't come with the engine. */
import { loadModule, type Module } from "../../plugin/loadModule.ts"
import { knownSpec } from "./clientPackages.ts"

/** Installs a package and gives the address of its code, or that of one of its further entrances. */
export type Install = (spec: string, entrance?: string) => Promise<string | undefined>

/** How further client packages come here, and which may. */
export interface Packages {
  readonly install: Install
  readonly trusted: ReadonlySet<string>
}

const refusal = (name: string) =>
  new Error(
    `The package "${name}" doesn't come with the engine, and only those that you name are installed. ` +
      `If you trust it, set "npm": "${name}" for the provider in your configuration.`,
  )

const load = async (name: string, address: string | undefined): Promise<Module> => {
  if (!address) throw new Error(`Package ${name} has no import entrypoint`)
  return (await loadModule(address)) ?? {}
}

/** Packages of ours: no other name can be written here. */
export const loadKnown = async (install: Install, name: string, entrance?: string): Promise<Module> =>
  load(name, await install(knownSpec(name) ?? name, entrance))

/**
 * A catalogue comes from outside, and code that it names would run here. So only those packages are installed that we know
 * or that the user has configured.
 */
export const loadPackage = async (name: string, { install, trusted }: Packages): Promise<Module> => {
  const known = knownSpec(name)
  if (!known && !trusted.has(name)) throw refusal(name)
  return load(name, name.startsWith("file://") ? name : await install(known ?? name))
}
