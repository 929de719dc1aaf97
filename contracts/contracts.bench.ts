import { build, type Rolldown } from "vite"
import { type Benchmark, medianTime } from "../bench/Benchmark.ts"
import { deliveryCalibrationWorkspaceSchema } from "./calibration.ts"
import { exampleCalibration } from "./testing/exampleCalibration.ts"

const bundle = async () => {
  const result = await build({
    configFile: false,
    logLevel: "error",
    build: { write: false, minify: true, lib: { entry: "contracts/index.ts", formats: ["es"] } },
  })
  const [{ output }] = result as [Rolldown.RolldownOutput]
  return output[0].code
}

const kilobytes = async (text: string) => {
  const gzipped = new Blob([text]).stream().pipeThrough(new CompressionStream("gzip"))
  return (await new Response(gzipped).arrayBuffer()).byteLength / 1000
}

/** As many pages as a deck may have, each with a preview of 20 kB. */
const largeWorkspace = () => exampleCalibration(40, `data:image/svg+xml;base64,${"PHN2Zy8+".repeat(2500)}`)

export const benchmarks: Benchmark[] = [
  {
    name: "all contracts in a page, gzipped",
    yardstick: "what a page may spend on them",
    limit: 1,
    measure: async () => ({ cost: await kilobytes(await bundle()), yardstick: 100, unit: "kB" }),
  },
  {
    name: "checking a calibration workspace of 40 pages",
    yardstick: "parsing its JSON",
    limit: 12,
    measure: async () => {
      const text = JSON.stringify(largeWorkspace())
      const workspace: unknown = JSON.parse(text)
      return {
        cost: await medianTime(301, () => deliveryCalibrationWorkspaceSchema.parse(workspace)),
        yardstick: await medianTime(301, () => JSON.parse(text)),
      }
    },
  },
]
