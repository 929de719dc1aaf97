/*
 * Decides from the configuration which providers may be used. Without a list of enabled ones every
 * provider counts as enabled, and a disabled one stays out even when that list names it.
 */
import type { MergedConfig } from "../../config/MergedConfig.ts"

export const isDisabled = ({ disabled_providers }: MergedConfig, id: string): boolean =>
  disabled_providers?.includes(id) ?? false

export const isProviderAllowed = (config: MergedConfig, id: string): boolean =>
  (config.enabled_providers?.includes(id) ?? true) && !isDisabled(config, id)
