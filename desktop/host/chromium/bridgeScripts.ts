import { readFileSync } from "node:fs"
import { pageOrigin } from "./pageAddress.ts"

/** The world that page scripts can't look into, where the bridge script runs. */
export const bridgeWorld = "bridge"

/** What is longer goes as a parcel. */
export const longestText = 65_536

const source = (name: string) =>
  readFileSync(new URL(`./page/${name}.js`, import.meta.url), "utf8").replaceAll(/^export /gm, "")

const linkWorlds = source("linkWorlds")
const manners = ["windowManners", "editMenu"].map(source).join("\n")
const bridgeParts = ["openLine", "bridgeHost"].map(source).join("\n")

const mayInspect = () => process.env["VANTELO_INSPECT"] === "1"

/** Frames inside the page and foreign pages have no bridge. */
const inOwnPage = (script: string) => `if (window === top && location.origin === "${pageOrigin}") { ${script} }`

/** For the world of the page's own scripts. It has to come first. */
export const pageScript = inOwnPage(`${linkWorlds}; linkWorlds("page")`)

/** Where the bridge's parcels go, and what proves that they come from it. */
export interface ParcelAddress {
  readonly server: string
  readonly secret: string
}

/** For the bridge's world: what makes `host`, and the application's script in a function of its own. */
export const bridgeScripts = (application: string, parcels: ParcelAddress): readonly string[] => [
  inOwnPage(
    `${linkWorlds}; ${manners}; ${bridgeParts}; globalThis.host = makeBridgeHost(
      ${JSON.stringify({ ...parcels, longest: longestText })}, ${mayInspect()})`,
  ),
  inOwnPage(`(() => { ${application}\n})()`),
]

/** For the host's own small windows: they have no bridge, only a global that takes the name of an edit command. */
export const dialogManners = (edit: string): string => `{
  ${manners}
  const signal = ({ edit }) => edit && ${edit}(edit)
  keepWindowManners(signal, ${mayInspect()})
  if (!${mayInspect()}) offerEditMenu(signal)
}`
