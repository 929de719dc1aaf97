/*
 * Passes a configuration through a fixed list of steps, each of which gets the result of the one
 * before. The steps translate older keys and apply the surroundings, but leave the older keys in
 * place beside the derived ones.
 */
import { permissionOfTools } from "./document/ConfigAgentV1.ts"
import type * as ConfigPermissionV1 from "./document/ConfigPermissionV1.ts"
import type { MergedConfig } from "./MergedConfig.ts"
import { mergeConfig } from "./mergeConfig.ts"

/** What the surroundings of the engine add to the configuration. */
export interface Surroundings {
  /** Rules that win over all configured ones. */
  readonly permission?: ConfigPermissionV1.Rules | undefined
  /** The configured name, else the system's. */
  readonly username: string
  readonly disableAutocompact: boolean
  readonly disablePrune: boolean
}

type Step = (config: MergedConfig, surroundings: Surroundings) => MergedConfig

/**
 * `mode` stands after the spread, so an entry that calls itself a subagent still becomes primary.
 * Entries are merged over agents of the same name.
 */
const modesAsAgents: Step = (config) => {
  const modes = Object.entries(config.mode ?? {}).map(([name, mode]) => [name, { ...mode, mode: "primary" }])
  return { ...config, agent: mergeConfig(config.agent ?? {}, Object.fromEntries(modes)) }
}

const permissionOfEnvironment: Step = (config, { permission }) =>
  permission ? { ...config, permission: mergeConfig(config.permission ?? {}, permission) } : config

/**
 * The arguments are the other way round than for the environment: rules from `tools` only fill
 * gaps. `bash: true` beside a configured `bash: "ask"` leaves it at ask.
 */
const toolsAsPermission: Step = (config) =>
  config.tools
    ? { ...config, permission: mergeConfig(permissionOfTools(config.tools), config.permission ?? {}) }
    : config

/**
 * Overwrites without a check, since the surroundings have already chosen between the configured
 * name and the system's.
 */
const nameOfUser: Step = (config, { username }) => ({ ...config, username })

const autoshareAsShare: Step = (config) => (config.autoshare && !config.share ? { ...config, share: "auto" } : config)

const compactionSwitches: Step = (config, { disableAutocompact, disablePrune }) => {
  if (!disableAutocompact && !disablePrune) return config
  // Spreading `false` adds no key, so each switch touches only its own: `disablePrune` alone turns
  // `{ auto: true }` into `{ auto: true, prune: false }`.
  const off = { ...(disableAutocompact && { auto: false }), ...(disablePrune && { prune: false }) }
  return { ...config, compaction: { ...config.compaction, ...off } }
}

const steps = [
  modesAsAgents,
  permissionOfEnvironment,
  toolsAsPermission,
  nameOfUser,
  autoshareAsShare,
  compactionSwitches,
]

/** Says in today's keys what older keys and the environment say. */
export const deriveKeys = (config: MergedConfig, surroundings: Surroundings): MergedConfig =>
  steps.reduce((derived, step) => step(derived, surroundings), config)
