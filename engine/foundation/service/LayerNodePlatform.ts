/** The host's own services as nodes: files, paths and HTTP requests. */
import * as NodeFileSystem from "@effect/platform-node/NodeFileSystem"
import * as NodePath from "@effect/platform-node/NodePath"
import { FileSystem, Path } from "effect"
import * as FetchHttpClient from "effect/http/FetchHttpClient"
import * as HttpClient from "effect/http/HttpClient"
import { makeGlobalNode } from "./Node.ts"

/**
 * Empty `deps` fit here because the layer needs no other service. A test can replace this node
 * with a bare layer of the same service.
 */
export const filesystem = makeGlobalNode({ service: FileSystem.FileSystem, layer: NodeFileSystem.layer, deps: [] })
export const path = makeGlobalNode({ service: Path.Path, layer: NodePath.layer, deps: [] })
/**
 * Requests go through `fetch`, so this node needs no other one.
 */
export const httpClient = makeGlobalNode({ service: HttpClient.HttpClient, layer: FetchHttpClient.layer, deps: [] })
