/** Terminals of the application are those of its engine. */
export { startProgram } from "@vantelo/engine/project/terminal/startProgram"
