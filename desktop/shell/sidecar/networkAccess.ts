/** The application reaches the network as its engine does. */
export { trustSystemCertificates, useSystemProxy } from "@vantelo/engine/foundation/network/networkAccess"
