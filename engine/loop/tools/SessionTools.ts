/** The tools that a model may call in one step of the loop. */
import { jsonSchema, type Tool as ModelTool, type ToolSet } from "ai"
import { Context, Effect, type JsonSchema, Layer, Predicate } from "effect"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as MCP from "../../mcp/MCP.ts"
import * as McpCatalog from "../../mcp/McpCatalog.ts"
import * as Permission from "../../permission/Permission.ts"
import { merge } from "../../permission/PermissionRule.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import * as ProviderTransform from "../../provider/transform/ProviderTransform.ts"
import type * as Tool from "../../tool/Tool.ts"
import * as ToolJsonSchema from "../../tool/ToolJsonSchema.ts"
import * as ToolRegistry from "../../tool/ToolRegistry.ts"
import * as Truncate from "../../tool/Truncate.ts"
import { mcpResourceTools, type ResourceTool, resourceServers } from "./mcpResourceTools.ts"
import { serverToolResult } from "./serverToolResult.ts"
import * as ToolRun from "./ToolRun.ts"

export type { Turn } from "./ToolRun.ts"

export interface Interface {
  /** By the names under which the model calls them. A later one takes the place of an earlier one of the same name. */
  readonly resolve: (turn: ToolRun.Turn) => Effect.Effect<ToolSet>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionTools") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const plugins = yield* Plugin.Service
    const permissions = yield* Permission.Service
    const registry = yield* ToolRegistry.Service
    const truncate = yield* Truncate.Service
    const servers = yield* MCP.Service
    const { experimentalRivuZidi: hasCodeMode } = yield* RuntimeFlags.Service

    /** How the tools of one step are made. */
    const makers = Effect.fnUntraced(function* (turn: ToolRun.Turn) {
      const { model, agent } = turn
      const run = yield* ToolRun.make(turn, { plugins, permissions })

      const schemaOf = (schema: JsonSchema.JsonSchema) =>
        jsonSchema(ProviderTransform.schema(model, schema as never) as never)

      const shortened = Effect.fnUntraced(function* (result: Tool.Result) {
        const { content, ...truncation } = yield* truncate.output(result.output, {}, agent)
        return run.placed({ ...result, output: content, metadata: { ...result.metadata, ...truncation } })
      })

      return {
        registered: (tool: Tool.Def): ModelTool => ({
          description: tool.description,
          inputSchema: schemaOf(ToolJsonSchema.fromTool(tool)),
          execute: run.execute(
            tool.id,
            (args, context) => Effect.map(tool.execute(args, context), run.placed),
            Effect.succeed,
          ),
        }),

        resource: (name: string, { description, schema, execute }: ResourceTool): ModelTool => ({
          description,
          inputSchema: schemaOf(schema),
          execute: run.execute(
            name,
            (args, context) => Effect.flatMap(execute(args, context), shortened),
            Effect.succeed,
          ),
        }),

        /** Plugins see the answer as the server gave it. */
        served: (key: string, tool: MCP.McpToolEntry): ModelTool => ({
          description: tool.def.description ?? "",
          inputSchema: schemaOf(McpCatalog.inputSchemaOf(tool.def)),
          execute: run.execute(
            key,
            (args, context) =>
              context.ask({ permission: key, metadata: {}, patterns: ["*"], always: ["*"] }).pipe(
                Effect.andThen(servers.callTool(tool, args, context.abort)),
                Effect.map(McpCatalog.readable),
                Effect.withSpan("Tool.execute", {
                  attributes: {
                    "tool.name": key,
                    "tool.call_id": context.callID,
                    "session.id": context.sessionID,
                    "message.id": context.messageID,
                  },
                }),
              ),
            (answer) => {
              const { text, attachments } = serverToolResult(answer)
              return shortened({
                title: "",
                metadata: Predicate.isObject(answer.metadata) ? { ...answer.metadata } : {},
                output: text,
                attachments,
              })
            },
          ),
        }),
      }
    })

    const resolve: Interface["resolve"] = Effect.fn("SessionTools.resolve")(function* (turn) {
      const { model, agent, session } = turn
      const make = yield* makers(turn)
      const known = yield* registry.tools({
        modelID: model.api.id,
        providerID: model.providerID,
        agent,
        permission: session.permission,
      })
      const rules = merge(agent.permission, session.permission ?? [])
      const offersResources = resourceServers(yield* servers.clients(rules)).length > 0
      const resources = offersResources ? Object.entries(mcpResourceTools(servers, rules)) : []
      // In code mode, a tool of the registry reaches them.
      const served = hasCodeMode ? [] : Object.entries(yield* servers.tools(rules))
      return Object.fromEntries([
        ...known.map((tool) => [tool.id, make.registered(tool)]),
        ...resources.map(([name, tool]) => [name, make.resource(name, tool)]),
        ...served.map(([key, tool]) => [key, make.served(key, tool)]),
      ])
    })

    return Service.of({ resolve })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Plugin.node, Permission.node, ToolRegistry.node, Truncate.node, MCP.node, RuntimeFlags.node],
})

export const use = serviceUse(Service)
