/** Opens the page of a login in the user's own browser. */
import { spawn } from "node:child_process"
import { Context, Effect, Layer } from "effect"
import { browserEnvironment } from "../../foundation/login/browserEnvironment.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { McpError } from "../McpError.ts"

export interface Interface {
  readonly open: (url: string) => Effect.Effect<void, McpError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/McpBrowser") {}

type Command = readonly [program: string, ...args: ReadonlyArray<string>]

const openers: Partial<Record<NodeJS.Platform, Command>> = {
  darwin: ["open"],
  // Takes its argument as it is, where "start" would be a command of the shell.
  win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
}

/** An opener that still runs then has become the browser itself. */
const PATIENCE = 500

/** The address comes from the server, and other kinds would start other programs. */
const isPage = (url: string) => ["http:", "https:"].includes(URL.parse(url)?.protocol ?? "")

export const layerOf = ([program, ...args]: Command) =>
  Layer.succeed(Service, {
    open: Effect.fn("McpBrowser.open")((url) =>
      Effect.callback<void, McpError>((resume) => {
        const refuse = (message: string) => resume(Effect.fail(new McpError({ message })))
        if (!isPage(url)) return refuse(`Not the address of a page: ${url}`)
        const options = { stdio: "ignore", detached: true, env: browserEnvironment() } as const
        const opener = spawn(program, [...args, url], options)
        opener.unref()
        opener.once("error", ({ message }) => refuse(message))
        opener.once("exit", (code) => void (code && refuse(`Browser open failed with exit code ${code}`)))
        setTimeout(() => resume(Effect.void), PATIENCE)
      }),
    ),
  })

export const layer = layerOf(openers[process.platform] ?? ["xdg-open"])

export const node = makeGlobalNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
