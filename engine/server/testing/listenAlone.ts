/** A process of its own with the whole engine. Its argument is the port; it says when it listens. */
import { Server } from "../../index.ts"

const { url } = await Server.listen({ hostname: "127.0.0.1", port: Number(process.argv[2]) })
process.stdout.write(`${url.origin}\n`)
