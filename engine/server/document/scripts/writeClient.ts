/*
 * Generates the client's operations from the API in memory, overwrites the client's file with them
 * and then runs oxfmt on the result.
 */
import { spawnSync } from "node:child_process"
import { writeFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import type { OpenApiDocument } from "../Components.ts"
import { openapi } from "../PublicApi.ts"
import { clientSource } from "./clientSource.ts"

const file = fileURLToPath(new URL("../../../client/operations.ts", import.meta.url))

writeFileSync(file, clientSource(openapi() as unknown as OpenApiDocument))
spawnSync("oxfmt", [file], { stdio: "inherit" })
