import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as FileSystem from "../../../../file/FileSystem.ts"
import { LocationMiddleware, LocationQuery, located } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"
import { anyLimit } from "../limitUpTo.ts"

const { Array, Literals, String, optional } = Schema

export class FileSystemGroup extends HttpApiGroup.make("server.fs")
  .add(
    HttpApiEndpoint.get("fs.read", "/api/fs/read/*", {
      query: LocationQuery,
      success: Schema.Uint8Array.pipe(HttpApiSchema.asUint8Array()),
    }).annotateMerge(named("v2.fs.read", "Read file", "Serve one file relative to the requested location.")),
    HttpApiEndpoint.get("fs.list", "/api/fs/list", {
      query: { ...LocationQuery, path: optional(String) },
      success: located(Array(FileSystem.Entry)),
    }).annotateMerge(
      named(
        "v2.fs.list",
        "List directory",
        "List direct children of one directory relative to the requested location.",
      ),
    ),
    HttpApiEndpoint.get("fs.find", "/api/fs/find", {
      query: {
        ...LocationQuery,
        query: String,
        type: optional(Literals(["file", "directory"])),
        limit: optional(anyLimit),
      },
      success: located(Array(FileSystem.Entry)),
    }).annotateMerge(
      named(
        "v2.fs.find",
        "Find files",
        "Find recursively ranked filesystem entries relative to the requested location.",
      ),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(
    OpenApi.annotations({ title: "filesystem", description: "Experimental location-scoped filesystem routes." }),
  ) {}
