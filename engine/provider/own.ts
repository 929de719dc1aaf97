export { own } from "../llm/own.ts"
