/** Where the engine keeps its files. */
export { directoriesOf as engineFolders } from "@vantelo/engine/foundation/environment/directories"
