/**
 * The entrance for the process that runs the engine. Once it is loaded, the engine's directories are there; one that
 * can't be made fails the start.
 */
import * as Global from "./foundation/environment/Global.ts"
import * as Flock from "./foundation/lock/Flock.ts"

Flock.setGlobal(Global.Path)
await Global.createDirectories()

export { bootstrap } from "./app/InstanceRuntime.ts"
export { Server } from "./app/Server.ts"
export * as Config from "./config/Config.ts"
export * as Database from "./foundation/database/Database.ts"
export { GlobalBus } from "./foundation/event/GlobalBus.ts"
export { Global }
export { makeRuntime } from "./foundation/makeRuntime.ts"
