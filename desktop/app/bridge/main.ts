/*
 * Builds the bridge on the host and publishes it as `api`.
 */
import type { BridgeHost } from "../../host/Host.ts"
import { createBridge } from "./createBridge.ts"

declare const host: BridgeHost

host.publish("api", createBridge(host))
